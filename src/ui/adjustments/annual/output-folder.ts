/*
 * Opens the folder that holds a file; a path without a folder part is ignored, and a failure
 * becomes a warning toast.
 */
import { salaryApi } from '../../bridge.ts'
import { errorMessage, showToast } from '../../kit/index.ts'

export async function openFolderOf(filePath: string): Promise<void> {
  const folder = /^(.+)[\\/][^\\/]*$/.exec(filePath)?.[1]
  if (!folder) return
  const failure = await salaryApi
    .openLocalPath(folder)
    .catch((error) => errorMessage(error, folder))
  if (failure) showToast('warning', `输出文件夹打开失败：${failure}`)
}
