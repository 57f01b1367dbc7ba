/** Gives this process's windows the look of today, which a program otherwise asks for in its own file. */

import { join } from 'node:path'
import koffi from 'koffi'

koffi.struct('ManifestUse', {
  size: 'uint32',
  flags: 'uint32',
  manifest: 'str16',
  processor: 'uint16',
  language: 'uint16',
  folder: 'str16',
  resource: 'str16',
  application: 'str16',
  module: 'void *',
})
const kernel = koffi.load('kernel32.dll')
const readManifest = kernel.func('void *CreateActCtxW(ManifestUse *)')
const useManifest = kernel.func('int ActivateActCtx(void *, _Out_ uint64 *)')
const drawAtFullResolution = koffi.load('user32.dll').func('int SetProcessDPIAware()')

const manifest = join(import.meta.dirname, 'appearance.manifest')
useManifest(readManifest({ size: 56, manifest }), [0])
// Else Windows enlarges a small picture of each dialog on a screen at 125 or 150 %.
drawAtFullResolution()
