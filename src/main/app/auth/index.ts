export { diagnosticsCodeHash, takeFromEnvironment } from './access-settings.ts'
export { forgetLogin } from './remembered-login.ts'
export {
  getAuthSession,
  loginUser,
  logoutUser,
  requirePermission,
} from './session.ts'
export { assertTrustedSender, registerTrustedMainWindow } from './trusted-sender.ts'
export { prepareLoginUsers } from './users.ts'
