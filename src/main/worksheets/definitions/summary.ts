/*
 * Builds the summary of all worksheets from their definitions, with counts, fields and views; the
 * database is asked only for its path. The views come from `listWorksheetViews`, then
 * `presetWorksheetViews` filters them or puts a fixed list in their place.
 */
import type {
  AppSummary,
  WorksheetDefinition,
  WorksheetViewDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabase } from '../../app/database/index.ts'
import { loadWorksheetDefinitions } from './file.ts'
import { listWorksheetViews } from './views.ts'

const ONLY_ALL = ['全部']
/**
 * Keyed by worksheet name; the order here is the order in which the views are answered.
 */
const PRESET_VIEWS = new Map([
  ['在职工资', ['全部', '工资(001)', '数币(002)']],
  ['退休工资', ONLY_ALL],
  ['其他工资', ONLY_ALL],
  ['绩效工资', ONLY_ALL],
  ['新房补', ONLY_ALL],
  ['乡镇补贴', ['在职', '当年应调整', '全部']],
])

/** What the pages need to know of every worksheet before they show any. */
export async function readAppSummary(): Promise<AppSummary> {
  const { path } = await getDatabase()
  const worksheets = loadWorksheetDefinitions().map((definition) => {
    const { name, worksheetId, fields } = definition
    const views = presetWorksheetViews(definition)
    return {
      name,
      worksheetId,
      fieldCount: fields.length,
      viewCount: views.length,
      fields,
      views,
    }
  })
  const fieldCount = worksheets.reduce((sum, worksheet) => sum + worksheet.fieldCount, 0)
  return { tableCount: worksheets.length, fieldCount, databasePath: path, worksheets }
}

function presetWorksheetViews(definition: WorksheetDefinition): WorksheetViewDefinition[] {
  const listed = listWorksheetViews(definition)
  const preset = PRESET_VIEWS.get(definition.name)
  if (!preset) return listed.filter(({ name }) => !name.includes('复制'))
  // Later entries replace earlier ones of the same name, so a view from the definition wins over a
  // listed one.
  const byName = new Map([...listed, ...(definition.views ?? [])].map((view) => [view.name, view]))
  // A preset view that is defined nowhere is still answered, with its name alone. 在职工资 therefore
  // has a `viewCount` of 3 even when its definition has no views.
  return preset.map((name) => byName.get(name) ?? { name })
}
