/*
 * Opens an output file or its folder through the bridge; a failure, whether returned as text or
 * thrown, becomes a warning toast led by the caller's words.
 */
import { salaryApi } from '../bridge.ts'
import { errorMessage, showToast } from '../kit/index.ts'

export function openOutputFile(filePath: string): Promise<void> {
  return open(filePath, '无法打开：')
}

export async function openFolderOf(filePath: string): Promise<void> {
  // C:\out\a.xlsx gives C:\out; a bare file name gives undefined and nothing is opened.
  const folder = /^(.+)[\\/][^\\/]*$/.exec(filePath)?.[1]
  if (folder) await open(folder, '输出文件夹打开失败：')
}

async function open(path: string, refusal: string) {
  const failure = await salaryApi.openLocalPath(path).catch((error) => errorMessage(error, path))
  if (failure) showToast('warning', refusal + failure)
}
