import { salaryApi } from '../bridge.ts'
import { showError, showToast } from '../kit/index.ts'

/** Opens a file or folder with the system, and says so when that fails. */
export async function openPath(path: string): Promise<void> {
  try {
    const failure = await salaryApi.openLocalPath(path)
    if (failure) showToast('error', `没有打开“${path}”：${failure}`)
  } catch (error) {
    showError(error, `没有打开“${path}”`)
  }
}
