/*
 * Merges a user's edits into the stored fields of a worksheet and checks the resulting names.
 * Stored fields keep their sequence and are matched to edits by `fieldId`; edits without an id
 * become custom fields with new ids. The names are checked on the merged list, so a new field is
 * also compared with stored ones that the edit left out. Nothing is saved here, and a bad name
 * throws before any list is returned.
 */
import { distinct } from '../../../shared/lists.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import type { WorksheetDefinition, WorksheetField } from '../../../shared/worksheets/worksheets.ts'

/** The worksheet's fields after the user's edits: none disappears, new ones join at the end. */
export function mergeWorksheetFields(
  { worksheetId, fields }: WorksheetDefinition,
  edited: readonly WorksheetField[],
  time: Date,
): WorksheetField[] {
  const editsById = new Map(edited.map((field) => [field.fieldId, field]))
  // A built-in field takes only visibility and order from its edit. A stored field without an edit
  // becomes visible and keeps its order, or its index when it has none.
  const kept = fields.map((field, index) => {
    const edit = editsById.get(field.fieldId)
    return {
      ...(field.custom
        ? customField(field, edit)
        : { ...field, controlType: field.controlType ?? 2 }),
      hidden: Boolean(edit?.hidden),
      displayOrder: finiteOr(edit?.displayOrder, field.displayOrder ?? index),
    }
  })
  // One prefix serves the whole call; the index after it keeps the fields added together apart.
  const idPrefix = customFieldIdPrefix(worksheetId, time, fields)
  const added = edited
    .filter(({ fieldId }) => !fieldId)
    .map((field, index) => ({
      ...customField({ fieldId: `${idPrefix}${index}`, name: '' }, field),
      hidden: Boolean(field.hidden),
      displayOrder: finiteOr(field.displayOrder, fields.length + index),
    }))
  const merged = [...kept, ...added]
  validateWorksheetFieldNames(merged)
  return merged
}

/**
 * Each value comes from the edit, then the stored field, then a default. An empty name in the edit
 * does not fall back to the stored one and is refused later, and an empty list of options clears
 * them.
 */
function customField(stored: WorksheetField, edit: Partial<WorksheetField> = {}): WorksheetField {
  const controlType = edit.controlType ?? stored.controlType ?? 2
  const options = (edit.options ?? stored.options ?? []).map((option) => option.trim())
  const distinctOptions = distinct(options).filter(Boolean)
  return {
    ...stored,
    name: (edit.name ?? stored.name).trim(),
    controlType,
    type: edit.type ?? stored.type ?? defaultFieldTypeLabel(controlType),
    desc: edit.desc ?? stored.desc ?? defaultFieldDesc(controlType),
    options: distinctOptions.length ? distinctOptions : undefined,
    custom: true,
  }
}

function validateWorksheetFieldNames(fields: readonly WorksheetField[]) {
  const taken = new Set<string>()
  for (const { name } of fields) {
    if (!name) throw new Error('字段名称不能为空')
    // The database would store another name than the list of fields.
    if (!name.isWellFormed())
      throw new Error(`字段名称 ${name.toWellFormed()} 含有不完整的字符，请重新输入`)
    // Names that differ only in blanks or case count as the same: 联 系 人 collides with 联系人, and
    // rate with Rate.
    const key = withoutBlanks(name).toLowerCase()
    if (taken.has(key)) throw new Error(`字段名称重复：${name}`)
    taken.add(key)
    // `id` and `md_` are refused as beginnings, the other two only as whole names: ID号 fails,
    // while rowid2 passes.
    if (/^(id|md_|rowid$|sync_uid$)/i.test(name))
      throw new Error(`字段名称 ${name} 与系统字段保留字冲突，请换一个名称`)
  }
}

/** No stored id begins with it, even if the clock has been set back. */
function customFieldIdPrefix(
  worksheetId: string,
  time: Date,
  fields: readonly WorksheetField[],
): string {
  const worksheet = worksheetId.replace(/[^a-z0-9]/gi, '').slice(0, 12)
  // Counts up from the given time until no stored id has the prefix; the loop ends because the
  // stored fields are finite in number.
  for (let stamp = time.getTime(); ; stamp++) {
    const prefix = `custom_${worksheet}_${stamp}_`
    if (!fields.some(({ fieldId }) => fieldId.startsWith(prefix))) return prefix
  }
}

function defaultFieldTypeLabel(controlType: number): string {
  if (controlType === 6) return '数值'
  return controlType === 7 ? '证件' : '文本框'
}

function defaultFieldDesc(controlType: number): string {
  return controlType === 6 ? 'Double number' : 'String text'
}

/**
 * Zero is a valid order and is kept; NaN and infinite values give way to the fallback.
 */
function finiteOr(value: number | undefined, fallback: number): number {
  return value !== undefined && Number.isFinite(value) ? value : fallback
}
