import { errorMessage, showToast } from '../kit/index.ts'

/** Answers whether `work` succeeded; a failure is shown after `heading`, as in “作废失败：…”. */
export async function succeeds(heading: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work()
    return true
  } catch (error) {
    showToast('error', `${heading}：${errorMessage(error, '未知原因')}`)
    return false
  }
}
