/** The one state of printers and calibration for every screen that prints a batch. */

import { reactive } from 'vue'
import type { Paper } from '../../../shared/print/kinds.ts'
import type { Printer } from '../../../shared/print/printers.ts'
import { reportProfileKey, voucherProfileKey } from '../../../shared/print/settings.ts'
import type { Envelope } from '../../../shared/reimbursement/envelope.ts'
import {
  assertPaper,
  defaultReimbursementReportProfile,
  emptyPrintSettings,
  REIMBURSEMENT_PRINT_SETTING_KEYS as KEYS,
  migrateLegacyReimbursementPrintSettings,
  normalizeReimbursementReportProfile,
  normalizeReimbursementVoucherProfile,
  type PaperTab,
  parseReimbursementPrintSettings,
  REPORT_TABS,
  type ReportTab,
  reportKindId,
  selectedPaperKey,
  storeReportProfile,
} from '../../../shared/reimbursement/print-settings.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { reasonOf } from '../failures.ts'

/** The controls change these values directly, and then call what saves them. */
const store = reactive({
  printers: [] as Printer[],
  loaded: false,
  printing: false,
  errorText: '',
  reportPrinterName: '',
  voucherPrinterName: '',
  showA4Frame: true,
  voucherProfile: normalizeReimbursementVoucherProfile(),
  reportProfiles: {
    detail: defaultReimbursementReportProfile('detail', 'a4'),
    import: defaultReimbursementReportProfile('import', 'a4'),
  },
})

export { store as reimbursementPrintStore }

/**
 * The record for all printers and papers. The store holds only the profiles of the chosen ones,
 * and `keepProfile` brings them back here.
 */
let settings = emptyPrintSettings()
/** Whose values the live profiles hold: the paper select changes a profile's own paper first. */
const currentPaper: Record<ReportTab, Paper> = { detail: 'a4', import: 'a4' }
/**
 * The read under way, shared by everyone who asks meanwhile.
 */
let pendingLoad: Promise<void> | undefined
/**
 * The end of the queue of writes. It never rejects, since each link catches its own failure.
 */
let saveChain = Promise.resolve()

/** Never fails: a failure is shown, and leaves the store not loaded. */
export async function loadReimbursementPrintSettings(force = false): Promise<void> {
  // A forced call during a read joins that read. Once it has ended, the next call may try again.
  if (force || !store.loaded)
    pendingLoad ??= readSettings()
      .catch((error) => {
        store.loaded = false
        showFailure('读取打印设置失败', error)
      })
      .finally(() => {
        pendingLoad = undefined
      })
  await pendingLoad
}

/** Before a print: what is on screen is loaded and saved, or else this fails with the reason. */
export async function settlePrintSettings(): Promise<void> {
  await loadReimbursementPrintSettings()
  // Needed because the loading before it shows its failure instead of throwing.
  assertPrintSettingsLoaded()
  await saveChain
  // Holds the last failure of a save that no later success has cleared.
  if (store.errorText) throw new Error(store.errorText)
}

export function saveReimbursementPrintProfile(tab: PaperTab): Promise<void> {
  return saveReimbursementPrintSettings(() => keepProfile(tab))
}

export function resetReimbursementPrintProfile(tab: PaperTab): Promise<void> {
  return saveReimbursementPrintSettings(() => {
    // A report returns to the defaults of the paper whose values are live, and the result is
    // stored like any other change.
    if (tab === 'voucher') store.voucherProfile = normalizeReimbursementVoucherProfile()
    else store.reportProfiles[tab] = defaultReimbursementReportProfile(tab, currentPaper[tab])
    keepProfile(tab)
  })
}

export function changeReportPaper(tab: ReportTab): Promise<void> {
  return saveReimbursementPrintSettings(() => {
    // Read first, because `keepProfile` puts the former paper back into the profile.
    const { paper } = store.reportProfiles[tab]
    assertPaper(paper)
    // Files the live values under the former paper, which `currentPaper` still names; only then
    // are those of the new one loaded. The other way round, edits to the former paper would be
    // lost.
    keepProfile(tab)
    applyReportProfile(tab, paper)
    settings.selectedPapers[selectedPaperKey(store.reportPrinterName, tab)] = paper
  })
}

export function changeReimbursementPrinter(role: 'report' | 'voucher'): Promise<void> {
  // The role `report` gives `reportPrinterName`, a key of both `KEYS` and the store.
  const member = `${role}PrinterName` as const
  // The name has changed already, while the live profiles are still those of the former printer.
  // They are replaced, not kept, or they would be filed under the new name.
  return saveChange(() => {
    if (role === 'voucher') applyVoucherProfile()
    else for (const tab of REPORT_TABS) applyReportProfile(tab)
    return [profilesWrite(), { key: KEYS[member], value: store[member], refusal: '保存打印机失败' }]
  })
}

export function saveShowA4Frame(): Promise<void> {
  const value = store.showA4Frame ? '1' : '0'
  return saveChange(() => [{ key: KEYS.showA4Frame, value, refusal: '保存预览设置失败' }])
}

export function printerRoleLabel(tab: PaperTab): string {
  return tab === 'voucher' ? '票据打印机' : '报表打印机'
}

export function printerOptionLabel({ name, displayName, isDefault }: Printer): string {
  // HP1 shown as “Office” reads “Office (HP1)”; a display name that is missing or the same is left
  // out.
  const label = displayName && displayName !== name ? `${displayName} (${name})` : name
  return isDefault ? `${label} [默认]` : label
}

async function readSettings() {
  // Writes still queued must land first, or older values would be read back over the live ones.
  await saveChain
  const [listed, stored] = await Promise.all([
    api.print.listPrinters(),
    api.settings.getBatch(Object.values(KEYS)),
  ])
  // Both answers are checked before the store is touched, so a refusal leaves its printers and
  // profiles as they were.
  const printers = accepted(listed, '读取打印机失败').data
  const values = accepted(stored, '读取报账打印设置失败').data
  const defaultPrinter = printers.find(({ isDefault }) => isDefault)?.name ?? ''
  store.printers = printers
  // The names come before the profiles, whose keys are built from them.
  store.reportPrinterName = values[KEYS.reportPrinterName] || defaultPrinter
  store.voucherPrinterName = values[KEYS.voucherPrinterName] || defaultPrinter
  settings = values[KEYS.layoutProfiles]
    ? parseReimbursementPrintSettings(values[KEYS.layoutProfiles])
    : migrateLegacyReimbursementPrintSettings(values, store)
  for (const tab of REPORT_TABS) applyReportProfile(tab)
  applyVoucherProfile()
  // Shown unless switched off, so also when nothing is stored.
  store.showA4Frame = values[KEYS.showA4Frame] !== '0'
  store.loaded = true
  store.errorText = ''
}

function applyReportProfile(tab: ReportTab, chosenPaper?: Paper) {
  const printer = store.reportPrinterName
  // The paper just chosen goes first, then the one remembered for this printer and tab, then A4.
  const paper = chosenPaper ?? settings.selectedPapers[selectedPaperKey(printer, tab)] ?? 'a4'
  // May be absent for a printer or paper not used before; the normalizing then starts from an
  // empty profile.
  const stored = settings.reports[reportProfileKey(printer, reportKindId(tab), paper)]
  store.reportProfiles[tab] = normalizeReimbursementReportProfile(stored ?? {}, tab, paper)
  currentPaper[tab] = paper
}

function applyVoucherProfile() {
  store.voucherProfile = normalizeReimbursementVoucherProfile(settings.vouchers[voucherKey()])
}

/** Takes the live profile, checked, into the record. */
function keepProfile(tab: PaperTab) {
  if (tab === 'voucher') {
    store.voucherProfile = normalizeReimbursementVoucherProfile(store.voucherProfile)
    // A copy, so that typing in the controls does not alter the record before it is checked.
    settings.vouchers[voucherKey()] = { ...store.voucherProfile }
    return
  }
  const live = store.reportProfiles[tab]
  // Checked against `currentPaper`, not the profile's own paper, which the select may have changed
  // already.
  store.reportProfiles[tab] = normalizeReimbursementReportProfile(live, tab, currentPaper[tab])
  storeReportProfile(settings, store.reportPrinterName, tab, store.reportProfiles[tab])
}

function voucherKey() {
  return voucherProfileKey(store.voucherPrinterName, 'reimbursement')
}

interface SettingWrite {
  key: string
  value: string
  refusal: string
}

function saveReimbursementPrintSettings(change: () => void) {
  return saveChange(() => {
    change()
    return [profilesWrite()]
  })
}

function profilesWrite(): SettingWrite {
  // The text is fixed at the moment of the change, so a write that waits in the queue is not
  // altered by later ones.
  const value = JSON.stringify(settings)
  return { key: KEYS.layoutProfiles, value, refusal: '保存报账打印设置失败' }
}

/** Makes the change at once, and its writes after those of all earlier changes. */
async function saveChange(change: () => SettingWrite[]) {
  const fail = (error: unknown) => showFailure('保存打印设置失败', error)
  try {
    assertPrintSettingsLoaded()
    const writes = change()
    // Caught within the chain, so that one failed save does not block those after it. The outer
    // `catch` is for settings not loaded and for a change that throws.
    saveChain = saveChain.then(() => write(writes)).catch(fail)
    await saveChain
  } catch (error) {
    fail(error)
  }
}

async function write(writes: SettingWrite[]) {
  // One after the other: the first refusal leaves the remaining writes undone and the error text
  // standing.
  for (const { key, value, refusal } of writes)
    accepted(await api.settings.set(key, value), refusal)
  store.errorText = ''
}

function assertPrintSettingsLoaded() {
  // Repeats the reason of a failed load, if there is one.
  if (!store.loaded) throw new Error(store.errorText || '打印设置尚未加载完成')
}

function accepted<Fields>(answer: Envelope<Fields>, refusal: string): Fields {
  // A refusal arrives as an answer, not as an exception; its own reason goes before the general
  // one.
  if (!answer.success) throw new Error(answer.error || refusal)
  return answer
}

function showFailure(heading: string, error: unknown) {
  // Kept beyond the toast, for `settlePrintSettings` to stop a print with it.
  store.errorText = reasonOf(error)
  showToast('error', `${heading}：${store.errorText}`)
}
