import 'element-plus/dist/index.css'
import './kit/theme.css'
import './kit/element.css'
import './kit/base.css'
import { createApp } from 'vue'
import { App, controlsOnDemand } from './app/index.ts'
import { endSecondClicksInLists, returnFocusAfterWork } from './kit/index.ts'

// Esc and Enter pressed while Chinese text is being composed are meant for the input method: they
// must not close a dialog or save a form.
addEventListener('keydown', (event) => event.isComposing && event.stopPropagation(), true)

// Esc in a closed list is meant for the form around it, but the library's list keeps it.
addEventListener(
  'keydown',
  (event) => {
    const target = event.target as Element
    const list = target.closest('.el-select')
    if (event.key !== 'Escape' || !list || target.ariaExpanded !== 'false') return
    event.stopPropagation()
    list.parentElement?.dispatchEvent(new KeyboardEvent('keydown', event))
  },
  true,
)

// Esc in a box is meant for the box: the library would close all toasts with it, unread.
document.body.addEventListener('keydown', (event) => {
  const crosses = document.querySelectorAll<HTMLElement>('.el-message-box__headerbtn')
  if (event.key !== 'Escape' || !crosses.length) return
  event.stopPropagation()
  crosses[crosses.length - 1].click()
})

// Whoever reads a toast while filling in a form goes on typing where she was.
document.getElementById('toasts')?.addEventListener('mousedown', (event) => event.preventDefault())

returnFocusAfterWork()
endSecondClicksInLists()
createApp(App).use(controlsOnDemand).mount('#app')
