-- Payees. One may have several accounts; an account entered on both PCs must collide in the sync.
CREATE TABLE IF NOT EXISTS bank_account (
  id INTEGER PRIMARY KEY,
  payee_name TEXT,
  payee_bank TEXT,
  payee_account TEXT,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  source TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_bank_account_account ON bank_account (payee_account);
CREATE INDEX IF NOT EXISTS idx_bank_account_payee ON bank_account (payee_name);

-- Bookkeeping subjects; invoices and batches name them by `name`.
CREATE TABLE IF NOT EXISTS account_subject (
  id INTEGER PRIMARY KEY,
  name TEXT,
  sort_order INTEGER,
  budget_project TEXT,
  gov_eco_class TEXT,
  dept_eco_class TEXT,
  indicator_source TEXT,
  default_summary TEXT,
  is_common INTEGER DEFAULT 0
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_account_subject_name ON account_subject (name);

-- Filled by the table import only.
CREATE TABLE IF NOT EXISTS school_ref (
  id INTEGER PRIMARY KEY,
  unit_code TEXT,
  unit_name TEXT,
  budget_unit TEXT,
  school_short TEXT,
  school_code TEXT,
  stage TEXT
);
