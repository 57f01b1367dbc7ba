-- `year_month` and `budget_unit_short` follow from `settle_date` and `budget_unit`.
CREATE TABLE IF NOT EXISTS payment_voucher (
  id INTEGER PRIMARY KEY,
  seq_no TEXT,
  budget_unit TEXT,
  voucher_no TEXT,
  fund_source TEXT,
  func_subject TEXT,
  dept_eco_class TEXT,
  gov_eco_class TEXT,
  project_name TEXT,
  pay_amount REAL,
  pay_date TEXT,
  settle_date TEXT,
  pay_method TEXT,
  settle_method TEXT,
  voucher_status TEXT,
  payee_name TEXT,
  payee_account TEXT,
  payee_bank TEXT,
  summary TEXT,
  is_gov_procurement TEXT,
  created_date TEXT,
  operator TEXT,
  indicator_no TEXT,
  indicator_summary TEXT,
  fund_nature TEXT,
  year_month TEXT,
  budget_unit_short TEXT
);

-- Lines of accounting vouchers.
CREATE TABLE IF NOT EXISTS voucher_detail (
  id INTEGER PRIMARY KEY,
  budget_unit TEXT,
  voucher_type TEXT,
  voucher_no TEXT,
  subject_code TEXT,
  subject_name TEXT,
  debit REAL,
  credit REAL,
  summary TEXT,
  attachment_count INTEGER,
  voucher_month TEXT
);

-- Payment vouchers held against the accounts.
CREATE TABLE IF NOT EXISTS comparison (
  id INTEGER PRIMARY KEY,
  voucher_no TEXT,
  budget_unit TEXT,
  year_month TEXT,
  pay_amount REAL,
  voucher_amount REAL,
  result TEXT,
  remark TEXT,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP
);

-- Budget balances per economic class.
CREATE TABLE IF NOT EXISTS balance (
  id INTEGER PRIMARY KEY,
  unit_name TEXT,
  dept_eco_class TEXT,
  indicator_source TEXT,
  plan_available REAL,
  reimbursed_this_time REAL,
  remaining REAL,
  is_public_fund TEXT
);

-- Payments booked against a balance.
CREATE TABLE IF NOT EXISTS integration (
  id INTEGER PRIMARY KEY,
  pay_amount REAL,
  summary TEXT,
  budget_unit TEXT,
  budget_project TEXT,
  gov_eco_class TEXT,
  dept_eco_class TEXT,
  payee_name TEXT,
  payee_account TEXT,
  payee_bank TEXT,
  indicator_source TEXT,
  balance_id INTEGER,
  archived INTEGER DEFAULT 0,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP
);
