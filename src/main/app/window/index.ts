export { isAllowedWebviewUrl } from './embedded-views.ts'
export { createMainWindow, mainWindow } from './main-window.ts'
