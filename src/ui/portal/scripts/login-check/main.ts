export { isLoggedOut as default } from '../common/login.ts'
