/*
 * Feeds incomplete, outdated and mistyped input to the two rule normalizers and the text forms,
 * and checks what comes out. The two helpers below wrap a bare list of rules in a library and hand
 * back the normalized rules, so each case states only the properties it is about. All libraries
 * are read at one fixed time, and the tests share no state that changes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeVoucherCheckRules } from './check-rules.ts'
import { normalizeAutoVoucherGenerateRules } from './generation-rules.ts'
import { FIELD_LIST_FORM, LIST_FORM, SUBJECT_LINES_FORM, TARGET_LINES_FORM } from './text-forms.ts'

const now = new Date('2025-03-10T01:02:03Z')
const checkRules = (rules: unknown[], schemaVersion: unknown = 3) =>
  normalizeVoucherCheckRules({ schemaVersion, rules }, now).rules
const generationRules = (...rules: object[]) =>
  normalizeAutoVoucherGenerateRules({ rules }, now).rules

test('an older check library gains the rules that came after it', () => {
  // One and the same stored rule is read under five schema versions; the last is no number at all
  // and gives the same count as version 3.
  const lengths = [0, 1, 2, 3, '新'].map((v) => checkRules([{ type: 'keyword-eco' }], v).length)
  assert.deepEqual(lengths, [8, 8, 4, 1, 1])
  // Neither entry is usable: `toString` is a name that plain objects inherit, not a rule type.
  // Seven rules come out nevertheless, even at version 3.
  assert.equal(checkRules([{ type: 'toString' }, null]).length, 7)
})

test('untidy check rules are put in order', () => {
  const cases: [type: string, stored: object, read: object][] = [
    ['keyword-eco', { level: 'ERROR', enabled: 'false' }, { level: 'warn', enabled: true }],
    ['keyword-eco', { keywords: '延时， 课后、延时' }, { keywords: ['延时', '课后'] }],
    ['keyword-subject-set', { requiredSubjects: '4609' }, { requiredSubjects: [] }],
    ['fixed-asset-capital', { allowedEcoCodes: ['310-01', '-'] }, { allowedEcoCodes: ['31001'] }],
    ['balance-equation', {}, { sourceFields: ['debit'], name: '未命名规则' }],
    ['balance-equation', { sourceFields: [] }, { sourceFields: [] }],
    ['balance-equation', { sourceFields: 'credit, credit' }, { sourceFields: ['credit', 'debit'] }],
  ]
  for (const [type, stored, read] of cases) {
    const [rule] = checkRules([{ type, ...stored }])
    // Spreading `read` over the actual rule limits the comparison to the properties the case
    // names.
    assert.deepEqual(rule, { ...rule, ...read })
  }
})

test('typed lists are understood', () => {
  assert.deepEqual(LIST_FORM.parse('延时，课后、延时;'), ['延时', '课后'])
  assert.deepEqual(['', '本期贷方，借方累计'].map(FIELD_LIST_FORM.parse), [
    ['debit'],
    ['credit', 'sumDebit'],
  ])
  // The blank line and the one without a code vanish. 借款 stays a name because 借 counts as a
  // direction only when it stands alone.
  const subjects = SUBJECT_LINES_FORM.parse('4609 其他收入 CREDIT\n\n没有编码\n借 72a\n1218 借款')
  assert.equal(SUBJECT_LINES_FORM.show(subjects), '4609 其他收入 贷\n72A 借\n1218 借款 任意')
  const targets = TARGET_LINES_FORM.parse('4609 其他收入 贷方累计发生\n7201 支出')
  assert.equal(TARGET_LINES_FORM.show(targets), '4609 其他收入 累计贷方\n7201 支出 本期借方')
})

test('system rules come back, and follow the built-in ones until they are changed', () => {
  const stored = { id: 'R-SECURITY-30209', name: '旧名', enabled: false, priority: 1 }
  // The priorities behind this order are 1, 5, 7, 10 and 30. B has none of its own and is third in
  // the list, hence 30.
  assert.partialDeepStrictEqual(generationRules(stored, { id: 'A', priority: '7' }, { id: 'B' }), [
    { name: '保安安保改物业管理费', enabled: false, actions: [{ id: '24' }] },
    { id: 'R-EXCLUDE-PAY-REFUND' },
    { id: 'A' },
    { id: 'R-INCLUDE-GOV-50502' },
    { id: 'B', priority: 30 },
  ])
  // With `userModified` the old name stays, but the contents are still cleaned: a blank value, an
  // unknown field and an action without a name all drop out.
  const [changed] = generationRules({
    ...stored,
    userModified: true,
    conditions: [
      { field: 'summary', value: [' '] },
      { field: '金额', value: '1' },
    ],
    actions: [{ type: 'setExpenseEco', code: '30209' }],
  })
  assert.deepEqual([changed.name, changed.conditions, changed.actions], ['旧名', [], []])
})
