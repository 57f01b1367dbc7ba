import { reactive, ref } from 'vue'
import { salaryApi } from '../bridge.ts'
import {
  callExclusively,
  callInBackground,
  closeBoxes,
  closeToasts,
  showError,
  showToast,
  useDeed,
} from '../kit/index.ts'
import {
  forgetNotices,
  readImportWatcherStatus,
  startWatcherPoll,
  stopWatcherPoll,
} from '../notices/index.ts'
import { autoSyncPersonnelAfterLogin } from '../personnel/index.ts'
import { emptyPushQueue, pushQueueRunning } from '../portal/index.ts'
import {
  forgetAppSummary,
  forgetTemporaryStaffSwitch,
  hasPermission,
  LOGGED_OUT,
  loadTemporaryStaffSwitch,
  session,
} from '../state/index.ts'
import { closeWorksheet, loadWorkflows, workflows } from '../worksheets/index.ts'
import { loadControls } from './controls.ts'
import { confirmLeaveTemporaryPayroll, currentModule, enterModule, readSummary } from './frame.ts'

const USERNAME_KEY = 'salary-system:login-username'
const PUSH_IS_RUNNING = '正在向一体化系统推送，请等推送结束后再退出登录'

/** Keeps what was typed when a login fails, and the user name after logging out. */
export const loginForm = reactive({
  username: localStorage.getItem(USERNAME_KEY) ?? 'admin',
  password: '',
  remember: true,
})

/** Until it is known that no login is remembered, or the remembered one has taken over. */
export const isRestoringSession = ref(true)

/** Takes up a login that the core remembers from last time. */
export async function restoreSession(): Promise<void> {
  const asking = callInBackground(salaryApi.authGetSession).catch(() => LOGGED_OUT)
  // After a remembered user name a remembered login is likely: the pages are read at once then.
  // Otherwise the login page goes first.
  if (!localStorage.getItem(USERNAME_KEY)) await asking
  const loading = loadControls().then(
    () => true,
    (error) => showError(error, '页面加载失败'),
  )
  const remembered = await asking
  if (!remembered.authenticated) isRestoringSession.value = false
  const isLoaded = await loading
  isRestoringSession.value = false
  if (!isLoaded || !remembered.authenticated || session.value.authenticated) return
  session.value = remembered
  await afterLogin()
}

export async function logIn(): Promise<void> {
  const { password, remember } = loginForm
  const username = loginForm.username.trim()
  if (!username || !password) {
    showToast('warning', '请输入用户名和密码')
    return
  }
  await loadControls()
  session.value = await salaryApi.authLogin(username, password, remember)
  loginForm.password = ''
  if (remember) localStorage.setItem(USERNAME_KEY, username)
  else localStorage.removeItem(USERNAME_KEY)
  await closeToasts()
  showToast('success', '登录成功')
  await afterLogin()
}

async function afterLogin(): Promise<void> {
  const ownSession = session.value
  // Not later: by then somebody may have chosen another page.
  enterModule(currentModule.value.key)
  try {
    startWatcherPoll()
    void loadTemporaryStaffSwitch()
    await readSummary()
    if (session.value !== ownSession) return
    await loadWorkflows()
    if (hasPermission('payroll.edit')) await readImportWatcherStatus()
    await autoSyncPersonnelAfterLogin()
  } catch (error) {
    // Whoever has logged out meanwhile misses nothing.
    if (session.value === ownSession) throw error
  }
}

export async function logout(): Promise<void> {
  if (!(await confirmLeaveTemporaryPayroll())) return
  if (pushQueueRunning.value) showToast('warning', PUSH_IS_RUNNING)
  else await loggingOut.run()
}

/** The pages take nothing more while it runs. After a failure the user is still logged in. */
export const loggingOut = useDeed('没有退出登录，请重试', async () => {
  await salaryApi.authForgetLogin()
  // What the page has asked ends first: it would be refused, and say so on the login page.
  session.value = await callExclusively(async () => {
    if (pushQueueRunning.value) throw new Error(PUSH_IS_RUNNING)
    return salaryApi.authLogout()
  })
  // An answer that came meanwhile may have raised a question.
  closeBoxes()
  stopWatcherPoll()
  emptyPushQueue()
  closeWorksheet()
  forgetNotices()
  forgetTemporaryStaffSwitch()
  forgetAppSummary()
  workflows.value = []
  showToast('success', '已退出登录')
})
