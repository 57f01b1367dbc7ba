import { reactive, watchEffect } from 'vue'
import type { UnitSettingsLockState } from '../../shared/app/settings.ts'
import { changedFields } from '../../shared/form-changes.ts'
import { salaryApi } from '../bridge.ts'
import { showError, showToast, useDeed, useLatestRead } from '../kit/index.ts'
import { useLoad } from './load.ts'
import { blankUnitValues, unitPayload } from './unit-values.ts'

export type UnitForm = ReturnType<typeof useUnitForm>

/** The unit's record, which 单位信息 and 工资设置 edit together. */
export function useUnitForm(onSaved: () => void) {
  const values = reactive(blankUnitValues())
  const lock = reactive<UnitSettingsLockState>({ locked: false, rowCount: 0, tables: [] })

  watchEffect(() => {
    if (!values.taxPayeeSameAsSocial) return
    const { socialPayeeName, socialPayeeBank, socialPayeeAccount } = values
    // Read as well as written, so that the rule also holds after a load.
    if (values.taxPayeeName !== socialPayeeName) values.taxPayeeName = socialPayeeName
    if (values.taxPayeeBank !== socialPayeeBank) values.taxPayeeBank = socialPayeeBank
    if (values.taxPayeeAccount !== socialPayeeAccount) values.taxPayeeAccount = socialPayeeAccount
  })

  const load = useLoad(
    () => Promise.all([salaryApi.getUnitSettings(), salaryApi.getUnitSettingsLockState()]),
    ([settings, lockState]) => {
      Object.assign(lock, lockState)
      Object.assign(values, settings)
    },
  )

  const matches = useLatestRead()
  let matched: Promise<void> | undefined

  function match() {
    if (lock.locked) return showToast('warning', '系统已有业务数据，不能重新填写单位信息')
    const code = values.unitImportCode.trim()
    if (!code) return
    const asked = { ...values }
    matched = matches.run({
      read: () => salaryApi.resolveSchoolUnitSettings(code),
      take(school) {
        if (!school) return showToast('warning', '学校对照表中未找到该预算单位编码')
        Object.assign(values, school, changedFields(asked, values))
        showToast('success', `已填入 ${school.unitFullName ?? ''} 的单位信息`)
      },
      fail: (error) => showError(error, '匹配学校对照表失败'),
    })
  }

  async function submitUnitSettingsForm(successText?: string) {
    // After a new code, the name of its school goes with it.
    await matched
    // 自动填入 may answer after the dialog was opened anew.
    if (load.state !== 'loaded') throw new Error('单位信息还没有读取成功，没有保存。请稍后重试')
    const sent = { ...values }
    const stored = await salaryApi.setUnitSettings(unitPayload(values))
    // 自动填入 saves while the form is open to typing.
    Object.assign(values, stored, changedFields(sent, values))
    const usualText = lock.locked ? '预算项目编码和缴存账户已保存' : '单位设置已保存'
    showToast('success', successText ?? usualText)
    onSaved()
  }

  async function rereadLock() {
    try {
      Object.assign(lock, await salaryApi.getUnitSettingsLockState())
    } catch (error) {
      showError(error, '读取单位信息的锁定状态失败，请重新打开系统设置')
    }
  }

  const saving = useDeed('保存失败', submitUnitSettingsForm)
  return { values, lock, load, match, isMatching: matches.isRunning, saving, rereadLock }
}
