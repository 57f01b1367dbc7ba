import { errorMessage, showToast, useDeed } from '../kit/index.ts'

/** A button's deed whose failure is shown after `heading`. */
export function useHeadedDeed<Values extends unknown[]>(
  heading: string,
  work: (...values: Values) => Promise<unknown>,
) {
  return useDeed(heading, (...values: Values) => succeeds(heading, () => work(...values)))
}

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
