export type BudgetProjectCodesResult =
  | {
      ok: true
      activeCode: string
      activeName: string
      retiredCode: string
      retiredName: string
      /** How many projects the portal listed. */
      total: number
    }
  | { ok: false; message: string; total?: number; availableNames?: string[] }
