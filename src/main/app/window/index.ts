export { createMainWindow, mainWindow } from './main-window.ts'
