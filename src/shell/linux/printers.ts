/*
 * Lists printers, lets the user pick one and sends PDF jobs, all through the command line tools
 * lpstat, lpoptions and lp. The printer's name is its key throughout; the display name is only
 * shown.
 */
import type { Printer } from '../../shared/print/printers.ts'
import type { PrinterJob, Printers } from '../printing/types.ts'
import { runTool } from './tools.ts'
import { windowDialogs } from './window-dialogs.ts'

export const linuxPrinters: Printers = {
  async list() {
    try {
      const names = (await runTool('lpstat', ['-e'])).split('\n').filter(Boolean)
      if (!names.length) return []
      // 'system default destination: Office' gives 'Office'. Without a default nothing matches,
      // and no printer is marked.
      const defaultName = /: (\S+)/.exec(await runTool('lpstat', ['-d']))?.[1]
      return await Promise.all(names.map((name) => describe(name, name === defaultName)))
    } catch (cause) {
      // A machine without a print system has no printers.
      if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return []
      throw new Error('读取打印机列表失败，请检查系统的打印服务后重试', { cause })
    }
  },

  async choose(printers) {
    const button = await windowDialogs.showMessageBox({
      type: 'question',
      title: '打印',
      message: '请选择打印机',
      buttons: [...printers.map(({ displayName }) => displayName), '取消'],
      defaultButton: printers.findIndex(({ isDefault }) => isDefault),
      cancelButton: printers.length,
    })
    // The cancel button's index is printers.length, one past the end, so cancelling yields
    // undefined.
    return printers[button] && { printerName: printers[button].name }
  },

  async send(job) {
    await runTool('lp', lpArguments(job), job.pdf).catch((cause) => {
      throw new Error(`打印机“${job.printerName}”没有接受打印任务，请检查打印机后重试`, { cause })
    })
  },
}

function lpArguments({ printerName, paper: { widthMm, heightMm }, copies }: PrinterJob) {
  // Paper of 80 by 200 mm becomes 'Custom.80x200mm'.
  const media = widthMm === 210 && heightMm === 297 ? 'A4' : `Custom.${widthMm}x${heightMm}mm`
  return ['-d', printerName, '-n', `${copies}`, '-o', `media=${media}`, '-o', 'print-scaling=none']
}

async function describe(name: string, isDefault: boolean): Promise<Printer> {
  const options = await runTool('lpoptions', ['-p', name])
  // A value with spaces comes in single quotes with backslashes before special characters, a plain
  // one comes bare. The next step turns 'Room\'s printer' into Room's printer, and an empty value
  // falls back to the name.
  const [, quoted, bare] = /\bprinter-info=(?:'((?:\\.|[^'])*)'|(\S*))/.exec(options) ?? []
  const displayName = (quoted ?? bare)?.replace(/\\(.)/g, '$1') || name
  const status = /\bprinter-state=(\d+)/.exec(options)?.[1]
  return { name, displayName, isDefault, ...(status && { status }) }
}
