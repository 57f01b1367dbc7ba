/*
 * Builds the Shell object through which the program reaches its windows, dialogs, printing,
 * storage and the operating system. Its closures share changing state: the data folder, the lock,
 * the main window, the relaunch arguments and the request handlers. The data folder must be set
 * before the lock is taken and the main window opened, because both read it when they are called.
 * Signals, a crashed page and a lost parent process all lead to quit, which closes the browsers,
 * waits for Excel, releases the lock and then ends the process.
 */
import { EventEmitter } from 'node:events'
import { fstatSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import packageJson from '../../package.json' with { type: 'json' }
import { hasDisplay } from './browser.ts'
import { windowClipboard } from './clipboard.ts'
import { systemKeyStore } from './key-store.ts'
import { linuxSystem } from './linux/system.ts'
import { type BrowserMainWindow, openMainWindow } from './main-window.ts'
import { oneDialogAtATime } from './one-dialog.ts'
import { pictureFile, savePicture } from './picture.ts'
import { createPrinting } from './printing/printing.ts'
import { createSecureStorage } from './secure-storage.ts'
import { type InstanceLock, lockInstance } from './single-instance.ts'
import type { MessageBox, RequestAnswer, Shell } from './types.ts'
import { createViews } from './views/index.ts'
import { windowsSystem } from './windows/system.ts'

const projectFolder = resolve(import.meta.dirname, '../..')
const programName = '青禾工资报账系统'
/** A browser that hangs must not keep the program from ending. */
const longestCloseMs = 5000

/**
 * The real browser and operating system. The process that started this one (`scripts/start.ts`)
 * hears of an orderly end and of a relaunch, and when it ends, so does this one.
 */
export function createShell(startArguments: readonly string[]): Shell {
  const system = process.platform === 'win32' ? windowsSystem() : linuxSystem()
  // The folders named here are regrouped below and the printers get wrapped by createPrinting;
  // what remains is passed on as it is.
  const { businessDrive, desktop, userSettings, printers, ...abilities } = system
  const dialogs = oneDialogAtATime(system)
  const events = new EventEmitter()
  let userData = userSettings
  let lock: InstanceLock | undefined
  let window: BrowserMainWindow | undefined
  const printing = createPrinting(printers, () => window?.page)
  let relaunchArguments: readonly string[] | undefined
  let isQuitting = false
  const excelWork = new Set<Promise<unknown>>()
  // Stands in until answerRequests sets the real handler, so an early request fails with a
  // readable message.
  let answerRequest: RequestAnswer = async () => {
    throw new Error('程序正在启动，请稍候')
  }
  let answerSafeFile = async (_request: Request) => new Response(undefined, { status: 404 })
  const secureStorage = createSecureStorage(systemKeyStore)
  const { views, requestInPartition } = createViews({
    // A function, because userData may still change after the views are created.
    profilesFolder: () => join(userData, 'partitions'),
    secureStorage,
    showOpenDialog: abilities.showOpenDialog,
  })

  function showMessageBox(box: MessageBox, closing?: AbortSignal) {
    const { title, message, detail, isPrinted, buttons } = box
    // Not through the console, whose lines also go to the daily log.
    if ((isPrinted && !window) || !hasDisplay())
      process.stdout.write(`\n${[title, message, detail].filter(Boolean).join('\n')}\n\n`)
    // With one button, 0 is the only possible answer, so a box that fails to open can count as
    // pressed. With more buttons the error must reach the caller, or it would act on a choice
    // nobody made.
    const pressed = dialogs.showMessageBox(box, closing)
    // Whoever can read it in the terminal has been told, even if no box opens.
    return isPrinted && buttons.length === 1 && isOutputKept() ? pressed.catch(() => 0) : pressed
  }

  async function showErrorBox(title: string, text: string) {
    const box = { type: 'error', title: programName, message: title, detail: text } as const
    await showMessageBox({ ...box, buttons: ['确定'] }).catch(() => {
      // What keeps the box from opening is often the very error.
      process.stderr.write(`${title}\n${text}\n`)
    })
  }

  // Shows a box without buttons while the work runs. Its result or error is that of the work; an
  // error of the box is dropped.
  async function showDuring<Result>(title: string, message: string, work: () => Promise<Result>) {
    const closing = new AbortController()
    const box = { type: 'info', title, message, buttons: [] } as const
    // The work matters, the box does not.
    const closed = showMessageBox(box, closing.signal).catch(() => {})
    try {
      return await work()
    } finally {
      // Runs after success and failure alike. The wait lets the box finish closing before the
      // caller goes on, perhaps to open the next one.
      closing.abort()
      await closed
    }
  }

  async function restartAfterCrash() {
    console.error('[window] 页面意外退出')
    await showErrorBox(
      '窗口出错，程序将重新打开',
      '已保存的数据不受影响，没有保存的内容需要重新填写。',
    )
    // An empty list still asks for a relaunch, only without arguments; undefined stands for a
    // plain end.
    relaunchArguments = []
    void quit()
  }

  async function waitForExcel() {
    // Without pending work no box flashes up on the way out.
    if (!excelWork.size) return
    await showDuring(
      programName,
      'Excel 正在保存文件，完成后程序自动退出。一直没有完成时，请在任务管理器的“后台进程”里结束 Microsoft Excel',
      () => Promise.allSettled(excelWork),
    )
  }

  async function quit() {
    // Several signals, a crash and the program itself may all call this; only the first call does
    // the work.
    if (isQuitting) return
    isQuitting = true
    // Listeners run synchronously here, while the windows are still open. Promises they return are
    // not awaited.
    events.emit('before-quit')
    const closed = Promise.allSettled([window?.close(), views.closeAll(), printing.close()])
    // The limit of 5 seconds covers the browsers only. The wait for Excel below has none, since
    // ending early could cut off a file being saved.
    await Promise.race([closed, sleep(longestCloseMs)])
    await waitForExcel()
    // Held until Excel is done, so that until then another start still finds this one running.
    lock?.release()
    const end = () => process.exit()
    // On Windows the message would be lost if the process ended before it is out.
    if (process.connected) process.send?.({ relaunchArguments }, end)
    else end()
  }

  // Having a listener replaces the default of a signal, which would end the process at once with
  // the lock still held. After 'disconnect' the channel to the parent is gone, so quit exits
  // without sending a message.
  for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, quit)

  // Later entries win: dialogs replaces abilities of the same name, and showMessageBox further
  // down replaces both, without the closing signal.
  return {
    ...abilities,
    ...dialogs,
    // Whoever names a development copy of the data never works on the real one.
    isPackaged: process.env.PAYROLL_DEV_DATA_ROOT === undefined,
    programName,
    programVersion: packageJson.version,
    executablePath: process.execPath,
    startArguments,
    folders: {
      businessDrive,
      desktop,
      downloads: join(homedir(), 'Downloads'),
      resources: projectFolder,
      working: projectFolder,
      // A getter, so that readers see the folder set by useUserDataFolder and not the one from the
      // start.
      get userData() {
        return userData
      },
    },

    useUserDataFolder(folder) {
      userData = folder
    },
    async obtainSingleInstance() {
      lock = await lockInstance(userData, () => events.emit('second-instance'))
      if (!lock)
        console.info('程序已经在运行，请使用已打开的窗口。找不到时，请看它是否开在别的登录账户里')
      return lock !== undefined
    },
    on(event, listener) {
      events.on(event, listener)
    },
    quit,
    async quitAfterExcel(work) {
      // Checked before the work begins: waitForExcel waits only for what is in the set at that
      // moment, and later work would be cut off by the exit.
      if (isQuitting) throw new Error('程序正在退出，不再打开 Excel')
      const ended = work()
      excelWork.add(ended)
      // The entry goes away on success and failure alike; otherwise finished work would pile up in
      // the set. The caller still gets the result or the error.
      return ended.finally(() => excelWork.delete(ended))
    },
    relaunch(nextArguments) {
      relaunchArguments = nextArguments
    },

    async openMainWindow(options) {
      window = await openMainWindow(options, {
        profileFolder: join(userData, 'browser'),
        isVisible: hasDisplay(),
        // Looks the handler up at each request, so one that is set after the window has opened
        // still takes effect.
        answerRequest: (...request) => answerRequest(...request),
        answerSafeFile: (request) => answerSafeFile(request),
        onClosed: () => events.emit('all-windows-closed'),
        onCrashed: restartAfterCrash,
      })
      const picture = pictureFile(startArguments)
      if (picture) void savePicture(window, picture).finally(quit)
      else if (!hasDisplay())
        console.info('没有图形界面，窗口在后台运行。npm start -- --picture 文件.png 可保存窗口画面')
      return window
    },
    answerRequests(answer) {
      answerRequest = answer
    },
    answerSafeFiles(answer) {
      answerSafeFile = answer
    },
    views,
    requestInPartition,

    showMessageBox: (box) => showMessageBox(box),
    showErrorBox,
    showDuring,
    secureStorage,
    printing,
    clipboard: windowClipboard(() => window?.page),
  }
}

/** False where it goes nowhere, as in a start by `启动.cmd`. */
function isOutputKept() {
  // A terminal keeps the output, and so does a file or a pipe. A character device that is no
  // terminal, such as the null device, does not.
  return process.stdout.isTTY || !fstatSync(1).isCharacterDevice()
}
