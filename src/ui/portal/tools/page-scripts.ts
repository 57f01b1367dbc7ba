/*
 * Turns the tool files into the scripts of the current user. Files are collected and sorted once,
 * on load, while permissions and inputs are looked at in each call. Tools are built one after the
 * other, so one rejected build rejects the whole list.
 */
import { hasPermission } from '../../state/index.ts'
import type { PortalPageScript } from '../installer.ts'
import type { PortalTool, ToolInput } from './tool.ts'

const TOOLS = Object.values(
  import.meta.glob<PortalTool>('./*.tool.ts', { eager: true, import: 'default' }),
).sort((a, b) => a.position - b.position)

/** The scripts of the user's tools, with inputs that are read afresh. */
export async function buildPortalPageScripts(): Promise<PortalPageScript[]> {
  // The key is the input function itself and the value its promise, so a second tool asking for it
  // shares the first request.
  const values = new Map<ToolInput<unknown>, Promise<unknown>>()
  function read<Value>(input: ToolInput<Value>) {
    if (!values.has(input)) values.set(input, input())
    return values.get(input) as Promise<Value>
  }

  const scripts: PortalPageScript[] = []
  for (const { name, needs = 'portal.access', build, buildRefresh } of TOOLS)
    if (hasPermission(needs))
      scripts.push({ name, code: await build(read), refresh: await buildRefresh?.(read) })
  return scripts
}
