import { salaryApi } from '../bridge.ts'
import { showError, showToast } from '../kit/index.ts'

/** Opens a file or folder with the system, and says so when that fails. */
export async function openPath(path: string, refusal = `没有打开“${path}”`): Promise<void> {
  try {
    const failure = await salaryApi.openLocalPath(path)
    if (failure) showToast('error', `${refusal}：${failure}`)
  } catch (error) {
    showError(error, refusal)
  }
}
