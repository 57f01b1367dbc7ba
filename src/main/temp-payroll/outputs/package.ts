/** The salary report and the portal's voucher of one version and one report month. */

import { existsSync } from 'node:fs'
import type {
  SchoolHireAccountingPackage,
  TemporaryPayrollOutputRequest,
} from '../../../shared/temp-payroll/outputs.ts'
import { buildSchoolHireAccountingVoucher } from '../../../shared/temp-payroll/salary-sheets.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { sha256OfFile } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { buildWorkbook } from '../../workbooks/index.ts'
import {
  findTemporaryPayrollOutput,
  listTemporaryPayrollOutputs,
  type StoredOutput,
} from './list.ts'
import {
  loadTemporaryPayrollOutput,
  type OutputOptions,
  parseTemporaryPayrollOutputOptions,
} from './load.ts'
import {
  NUMBERING_VERSION,
  outputNameEnding,
  saveTemporaryPayrollOutputRecord,
  withNewFiles,
} from './record.ts'
import { buildReportWorkbook } from './render.ts'

/** Answers the package that is there already, as long as its files are. */
export function generateSchoolHireAccountingPackage(
  given: TemporaryPayrollOutputRequest,
): Promise<SchoolHireAccountingPackage> {
  return runExclusiveOperation('生成校聘工资报账', async () => {
    const db = await getDatabase()
    // The fixed fields follow the spread, so a caller can't ask for another document, an older
    // version or the employer's part.
    const request = parseTemporaryPayrollOutputOptions({
      ...given,
      document: 'salary-package',
      requireCurrent: true,
      includeEmployer: false,
    })
    const loaded = loadTemporaryPayrollOutput(db, request)
    // The report month is set by now even if the caller gave none, because parsing fills in the
    // next month for this document.
    const voucher = buildSchoolHireAccountingVoucher(
      loaded.snapshot,
      request.reportPeriod ?? '',
      readUnitSettings(db),
    )
    // Looked up only after loading, so an outdated or empty version is refused even where an
    // earlier package exists.
    const { intact, previousPushStatus } = findEarlierPackage(db, request)
    if (intact) return intact

    const salaryBytes = await buildReportWorkbook(loaded.report.sheets, 10, 24)
    // Both workbooks are complete in memory before the first file is written, so a failure while
    // building leaves nothing to clean up.
    const voucherBytes = await buildWorkbook([voucher])
    const ending = outputNameEnding(loaded)
    return withNewFiles(
      async (write) => {
        const salaryFilePath = write(`校聘工资报表_${ending}.xlsx`, salaryBytes)
        const filePath = write(`校聘工资记账凭证_${ending}.xlsx`, voucherBytes)
        const files = { filePath, salaryFilePath, previousPushStatus }
        // Saved inside withNewFiles: if the record is refused or the transaction fails, both files
        // are removed again.
        const outputId = await transact((db) =>
          saveTemporaryPayrollOutputRecord(db, loaded, 'excel', files),
        )
        return { outputId, salaryFilePath, voucherFilePath: filePath }
      },
      () => '校聘报账失败，部分本次文件清理失败，请核实',
    )
  })
}

/**
 * The existence check comes first so that no missing file is hashed. A voucher edited after it was
 * written fails the comparison with the recorded hash.
 */
export function isVoucherFileIntact({ filePath, voucher }: StoredOutput): boolean {
  return existsSync(filePath) && sha256OfFile(filePath) === voucher.fileHash
}

/**
 * Returns either an intact package to reuse, or the push status the new one must inherit, or
 * neither. The list is sorted newest first, so the newest match is taken.
 */
function findEarlierPackage(db: Connection, { period, version, reportPeriod }: OutputOptions) {
  const listed = listTemporaryPayrollOutputs(db).find(
    (one) =>
      one.period === period &&
      one.version === version &&
      one.reportPeriod === reportPeriod &&
      !one.outdated &&
      one.hasAccountingVoucher,
  )
  const stored = listed && findTemporaryPayrollOutput(db, listed.id)
  if (!stored) return {}
  const { id: outputId, salaryFilePath, filePath: voucherFilePath, pushStatus } = listed
  const hasTodaysNumber = stored.voucher.numberingVersion === NUMBERING_VERSION
  // The salary file need only exist, while the voucher must also match its hash. This comes before
  // the status checks, so an intact package is handed out even while its push is queued.
  if (hasTodaysNumber && salaryFilePath && isVoucherFileIntact(stored))
    return { intact: { outputId, salaryFilePath, voucherFilePath } }
  if (pushStatus === 'queued') throw new Error('已有校聘凭证正在推送，请先核实结果')
  // A pushed voucher under the present numbering may be replaced when its files are gone; under an
  // older one it may not, as the new file would carry another number.
  if (pushStatus === 'success' && !hasTodaysNumber)
    throw new Error('该版本旧校聘凭证已经推送，不能自动更换编号；请先核实外部凭证')
  // A 'success' passed on here makes the new voucher need confirmRepeat before it can be pushed.
  return { previousPushStatus: pushStatus }
}
