/** The accounts of those who scan, for one opening of their dialog. */

import { reactive, ref, shallowRef } from 'vue'
import { type DataEnvelope, openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import type { MobileAccount } from '../../../shared/travel-mobile/captures.ts'
import { api } from '../../bridge.ts'
import { askForText, confirmDeed, showToast } from '../../kit/index.ts'
import { succeeds } from '../../reimbursement/index.ts'

const EMPTY_FORM = { id: '', username: '', displayName: '', password: '' }

export function useScanAccounts() {
  /** Absent until they could be read. */
  const list = shallowRef<MobileAccount[]>()
  const form = reactive({ ...EMPTY_FORM })
  const isLoading = ref(false)
  const isSaving = ref(false)

  // Takes a request that is already under way and puts the list it answers with in place of the
  // old one. Whatever throws while the answer is awaited or opened leaves the old list standing.
  // The result tells callers whether to go on, so the forms and toasts below wait for it.
  function showAnswer(failure: string, request: Promise<DataEnvelope<MobileAccount[]>>) {
    return succeeds(failure, async () => {
      list.value = openEnvelope(await request).data
    })
  }

  async function load() {
    isLoading.value = true
    await showAnswer('读取扫码账号失败', api.mobileSync.listAccounts())
    isLoading.value = false
  }

  function clearForm() {
    Object.assign(form, EMPTY_FORM)
  }

  function edit({ id, username, display_name }: MobileAccount) {
    // The empty form goes in first, so a password half typed for another account is not saved with
    // this one.
    Object.assign(form, EMPTY_FORM, { id, username, displayName: display_name ?? '' })
  }

  async function save() {
    const { id, password } = form
    const username = form.username.trim()
    // An empty password gives '', which is no objection, so an account can be saved without naming
    // one; '12345' is stopped.
    const objection = username ? password && objectionTo(password) : '请输入手机号'
    if (objection) return showToast('warning', objection)
    // An empty `id` spreads to nothing, so a new account carries no `id` field at all.
    const account = { ...(id && { id }), username, displayName: form.displayName.trim(), password }
    isSaving.value = true
    if (await showAnswer('保存扫码账号失败', api.mobileSync.saveAccount(account))) {
      clearForm()
      showToast('success', '扫码账号已保存')
    }
    isSaving.value = false
  }

  async function resetPassword({ id }: MobileAccount) {
    const question = { title: '重置密码', message: '新密码', deed: '重置' }
    const password = await askForText({ ...question, isSecret: true, objection: objectionTo })
    // No text came back from the dialog, so nothing is requested.
    if (password === undefined) return
    const request = api.mobileSync.resetAccountPassword({ accountId: id, password })
    if (await showAnswer('重置密码失败', request)) showToast('success', '密码已重置')
  }

  async function unbind({ id, username }: MobileAccount) {
    const message = `确定解绑 ${username} 与本单位吗？`
    if (!(await confirmDeed({ title: '解绑扫码账号', message, deed: '解绑' }))) return
    if (!(await showAnswer('解绑失败', api.mobileSync.disableAccount(id)))) return
    // Otherwise the form would still hold the unbound account's `id`, and the next save would send
    // it.
    if (form.id === id) clearForm()
    showToast('success', '已解绑')
  }

  const deeds = { load, clearForm, edit, save, resetPassword, unbind }
  return reactive({ list, form, isLoading, isSaving, ...deeds })
}

export function isActiveAccount({ account_status, binding_status }: MobileAccount): boolean {
  return account_status === 'active' && binding_status === 'active'
}

/** Blanks at its ends never reach the cloud, so they do not count. */
function objectionTo(password: string): string | undefined {
  // ' 12345 ' counts five and is refused; '654321' counts six and passes.
  return password.trim().length < 6 ? '密码至少 6 位' : undefined
}
