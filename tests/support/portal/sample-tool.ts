/** The smallest tool there can be. */

import { findByText } from '../../../src/ui/portal/scripts/common/elements.ts'
import { INSTALLED, injectButton, installTool } from '../../../src/ui/portal/scripts/common/tool.ts'

export default function installSampleTool({ version }: { version: string }) {
  installTool({
    recordGlobal: '__sampleTool',
    timerGlobal: '__sampleToolTimer',
    version,
    intervalMs: 50,
    create: () => ({
      injectButtons() {
        const anchor = findByText('提交')
        const button = { id: 'sample-tool', label: `示例 ${version}`, onClick() {} }
        if (anchor) injectButton(document, button, (element) => anchor.after(element))
      },
    }),
  })
  return INSTALLED
}
