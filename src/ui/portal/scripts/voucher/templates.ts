/** Finds the portal's template for a voucher import: in its list, else somewhere on its page. */

import { recordsIn } from '../../../../shared/json.ts'
import { fieldOf } from '../common/answers.ts'
import { reachableWindows } from '../common/frames.ts'
import { MENU_IDS } from '../common/menus.ts'
import { formPost } from '../common/requests.ts'
import { sendFrom } from '../common/sending.ts'
import type { Reporter } from '../common/status.ts'
import { waitFor } from '../common/waiting.ts'
import { LEDGER_MENU } from './pages.ts'

/**
 * Also limits the uploads, since each template returned may cost one attempt.
 */
const MOST_TEMPLATES = 5
/**
 * Grades run from 0, the best, to 2. Sources below this limit end the search of the page.
 */
const WEAK_GRADE = 2
const TELLING_NAME = /model|template|import/i
/**
 * Between the name and the id there must be 1 to 40 characters, none of them a hex digit. In
 * `modelId="` followed by 32 hex digits the two characters `="` fill the gap. The `g` flag is
 * required by `matchAll`.
 */
const NAMED_ID = /(current_?model_?id|model_?id|template_?id)[^\da-f]{1,40}([\da-f]{32})/gi
const ELEMENTS =
  'input, select, option, textarea, [data-model-id], [data-current-model-id], [data-template-id], [modelid], [currentmodelid]'

export interface Template {
  id: string
  source: string
}

/** The likeliest first. */
export async function findTemplates(importPage: Window, { status }: Reporter): Promise<Template[]> {
  const listed = await listTemplates(importPage)
  const found = listed.length ? listed : await watchPage(importPage, status)
  const templates = eachOnce(found).slice(0, MOST_TEMPLATES)
  if (!templates.length)
    throw new Error(
      '未能自动识别凭证导入模板ID（getImportModelList 接口与导入页都没读到）。请确认一体化“凭证录入→导入”里存在可用的凭证导入模板后重试。',
    )
  status(`凭证导入模板候选：${templates.map(({ id, source }) => `${id}（${source}）`).join('；')}`)
  return templates
}

/**
 * A failed request or a code other than 0000 gives an empty list instead of an error, which sends
 * the caller on to the page.
 */
async function listTemplates(view: Window): Promise<Template[]> {
  const reply = await sendFrom(
    view,
    `/gld-account-server/importModel/getImportModelList?${LEDGER_MENU}`,
    formPost({ menuid: MENU_IDS.ledgerImport, modelType: '29' }),
  ).catch(() => undefined)
  if (fieldOf(reply?.answer, 'status_code') !== '0000') return []
  // Yields 1 or 0, so that the sort can subtract. Rows of equal rank keep the portal's order,
  // because the sort is stable.
  const isLikely = (row: unknown) => Number(/工资|凭证/.test(fieldOf(row, 'name')))
  return recordsIn(reply?.answer?.data)
    .filter((row) => isTemplateId(fieldOf(row, 'id')) && fieldOf(row, 'model_type') === '29')
    .sort((a, b) => isLikely(b) - isLikely(a))
    .map((row) => ({
      id: fieldOf(row, 'id'),
      source: `getImportModelList(${fieldOf(row, 'name')})`,
    }))
}

/** The page fills itself a while after it has loaded. */
async function watchPage(importPage: Window, status: Reporter['status']): Promise<Template[]> {
  // Climbs from a window to its parents. The top window is its own parent, which ends the climb.
  // Frames outside the import page are thus left out.
  const isInside = (view: Window): boolean =>
    view === importPage || (view.parent !== view && isInside(view.parent))
  let found: Template[] = []
  // Each look replaces `found`, weak finds included. If no strong one turns up within 20 seconds,
  // the weak ones of the last look are still returned.
  function hasStrongOne() {
    const scanned = reachableWindows().filter(isInside).flatMap(scanWindow)
    found = eachOnce(scanned.filter(({ id }) => isTemplateId(id)))
    return found.some((template) => gradeOf(template) < WEAK_GRADE)
  }

  if (!hasStrongOne()) {
    status('⏳ 接口未返回模板，改从导入页读取（异步加载中）...')
    await waitFor(hasStrongOne, { timeoutMs: 20_000, everyMs: 800 })
  }
  return found.sort((a, b) => gradeOf(a) - gradeOf(b))
}

/**
 * Gathers raw candidates without checking their form; `watchPage` drops whatever is not an id. The
 * order matters, because only the first source of an id is kept and that source decides its grade.
 * The limits on elements and storage entries keep repeated looks affordable.
 */
function scanWindow(view: Window): Template[] {
  const elements = [...view.document.querySelectorAll<HTMLInputElement>(ELEMENTS)].slice(0, 800)
  const stored = [view.sessionStorage, view.localStorage].flatMap((storage) =>
    Object.entries(storage).slice(0, 200),
  )
  return [
    ...elements.flatMap((element) => [
      ...[...element.attributes]
        .filter(({ name }) => TELLING_NAME.test(name))
        .flatMap(({ name, value }) => scanValue(value, `attr:${name}`)),
      { id: String(element.value), source: 'value' },
    ]),
    ...scanText(view.document.documentElement.outerHTML, 'html'),
    ...stored.flatMap(([key, value]) => scanText(`${key}=${value}`, `storage:${key}`)),
    ...scanObject(view, 'window', 0, new Set()),
  ]
}

/**
 * Enters every object directly under the window, but below that follows telling names only, down
 * to depth 2. `window.app.modelConfig.templateId` is therefore reached. `seen` stops cycles and
 * repeated visits through other paths.
 */
function scanObject(object: object, path: string, depth: number, seen: Set<object>): Template[] {
  if (depth > 2 || seen.has(object)) return []
  seen.add(object)
  return Object.keys(object)
    .slice(0, 500)
    .filter((key) => depth === 0 || TELLING_NAME.test(key))
    .flatMap((key) => {
      // Covers one key at a time, nested objects included, so a property that throws when read
      // costs only itself.
      try {
        const value: unknown = Reflect.get(object, key)
        if (value && typeof value === 'object')
          return scanObject(value, `${path}.${key}`, depth + 1, seen)
        const isTelling = TELLING_NAME.test(key) && typeof value === 'string'
        return isTelling ? scanValue(value, `${path}.${key}`) : []
      } catch {
        // A frame of another site.
        return []
      }
    })
}

/**
 * For values whose name already hints at a template: the whole value is a candidate, along with
 * any named ids inside it.
 */
function scanValue(value: string, source: string): Template[] {
  return [{ id: value.trim(), source }, ...scanText(value, source)]
}

function scanText(text: string, source: string): Template[] {
  return [...text.matchAll(NAMED_ID)].map(([, word, id]) => ({ id, source: `${source}:${word}` }))
}

/**
 * The value of a form element ranks first, then sources naming a model id, such as `html:modelId`;
 * others, such as `html:template_id`, come last.
 */
function gradeOf({ source }: Template): number {
  if (source === 'value') return 0
  return /currentmodel|modelid/i.test(source) ? 1 : WEAK_GRADE
}

/**
 * The ledger's menu id stands in the page's own address and is no template, so it is excluded.
 * Only the text is lowercased, so the constant has to be in lower case.
 */
function isTemplateId(text: string): boolean {
  return /^[\da-f]{32}$/i.test(text) && text.toLowerCase() !== MENU_IDS.ledgerImport
}

/**
 * `Map.groupBy` keeps the order of first appearance, so a list sorted beforehand stays sorted. Ids
 * that differ in case count as different.
 */
function eachOnce(templates: readonly Template[]): Template[] {
  return [...Map.groupBy(templates, ({ id }) => id).values()].map(([first]) => first)
}
