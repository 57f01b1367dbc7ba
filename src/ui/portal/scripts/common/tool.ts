/** A tool stays in the frame it was installed into and keeps its buttons on the portal's page. */

import { isTopFrame } from './frames.ts'

export const INSTALLED = { ok: true, message: 'installed' }

export interface Tool {
  /** Puts the buttons where they are missing; called again and again. */
  injectButtons(): void
}

export interface ToolInstallation<Installed extends Tool> {
  /** The window global that holds the tool; its timer lies in `timerGlobal`. */
  recordGlobal: string
  timerGlobal: string
  version: string
  intervalMs: number
  /** For a tool that serves all frames from the top. */
  hasTimerInTopFrameOnly?: boolean
  /** Replaces even a copy of the same version. */
  reinstalls?: boolean
  create(): Installed
}

/** Answers the frame's one copy of the tool: that of an earlier installation, if it is current. */
export function installTool<Installed extends Tool>(
  installation: ToolInstallation<Installed>,
): Installed {
  const { recordGlobal, timerGlobal, version } = installation
  const globals = globalsOf(window)
  const present = globals[recordGlobal] as (Installed & { version: string }) | undefined
  if (present?.version === version && !installation.reinstalls) {
    present.injectButtons()
    return present
  }

  clearInterval(globals[timerGlobal] as number | undefined)
  const tool = Object.assign(installation.create(), { version })
  const inject = () => globals[recordGlobal] === tool && tool.injectButtons()
  globals[recordGlobal] = tool
  addEventListener('load', inject)
  if (!installation.hasTimerInTopFrameOnly || isTopFrame())
    globals[timerGlobal] = setInterval(inject, installation.intervalMs)
  inject()
  return tool
}

/** Each installation is a program of its own: what copies share lies in a window's globals. */
export function globalsOf(view: Window) {
  return view as unknown as Record<string, unknown>
}

export interface ToolButton {
  id: string
  label: string
  /** While the tool runs. */
  isDisabled?: boolean
  colour?: string
  onClick(): unknown
}

/** Brings the page's one button of this id up to date; `place` puts a new one into the page. */
export function injectButton(
  page: Document,
  { id, label, isDisabled = false, colour, onClick }: ToolButton,
  place: (button: HTMLButtonElement) => void,
): HTMLButtonElement {
  const present = page.getElementById(id) as HTMLButtonElement | null
  const button = present ?? createButton(page, id)
  if (button.textContent !== label) button.textContent = label
  if (colour) button.style.background = colour
  button.disabled = isDisabled
  button.style.opacity = isDisabled ? '0.6' : ''
  button.onclick = (event) => {
    event.preventDefault()
    event.stopPropagation()
    onClick()
  }
  if (!present) place(button)
  return button
}

function createButton(page: Document, id: string) {
  const button = Object.assign(page.createElement('button'), { id, type: 'button' })
  button.dataset.toolButton = ''
  Object.assign(button.style, {
    marginLeft: '8px',
    padding: '4px 12px',
    border: '0',
    borderRadius: '4px',
    color: '#fff',
    background: '#2358a3',
    font: '13px/1.5 "Microsoft YaHei", sans-serif',
    cursor: 'pointer',
  })
  return button
}
