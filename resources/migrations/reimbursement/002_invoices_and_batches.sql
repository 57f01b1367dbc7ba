-- The installments lie in `reimbursement_entries`, as JSON, so that they travel with their row.
-- `batch_no` and `reimbursement_date` name only the batch that completed the invoice.
CREATE TABLE IF NOT EXISTS invoice (
  id INTEGER PRIMARY KEY,
  invoice_code TEXT,
  invoice_no TEXT,
  invoice_date TEXT,
  check_code TEXT,
  invoice_type TEXT,
  amount REAL,
  tax_amount REAL,
  total_amount REAL,
  total_amount_cn TEXT,
  seller_name TEXT,
  seller_tax_no TEXT,
  buyer_name TEXT,
  buyer_tax_no TEXT,
  drawer TEXT,
  remark TEXT,
  qr_raw TEXT,
  payee_type TEXT,
  reimburser_name TEXT,
  payee_name TEXT,
  payee_bank TEXT,
  payee_account TEXT,
  pay_amount REAL,
  reimbursement_subject TEXT,
  subject_id INTEGER,
  summary TEXT,
  dept_eco_class TEXT,
  gov_eco_class TEXT,
  budget_project TEXT,
  indicator_source TEXT,
  budget_unit TEXT,
  school TEXT,
  school_short TEXT,
  school_code TEXT,
  status TEXT DEFAULT '待报销',
  reimbursement_date TEXT,
  batch_no TEXT,
  reimbursement_entries TEXT DEFAULT '[]',
  archived INTEGER DEFAULT 0,
  file_path TEXT,
  file_hash TEXT,
  verify_status TEXT,
  verify_source TEXT,
  mismatch_fields TEXT,
  confidence REAL,
  ocr_raw TEXT,
  ocr_level TEXT,
  amount_source TEXT,
  amount_kind TEXT,
  payee_match_status TEXT,
  import_status TEXT,
  notes TEXT,
  dup_warning_id INTEGER,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_invoice_no ON invoice (invoice_no) WHERE invoice_no IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_invoice_qr_raw ON invoice (qr_raw);
CREATE INDEX IF NOT EXISTS idx_invoice_file_hash ON invoice (file_hash);
CREATE INDEX IF NOT EXISTS idx_invoice_payee_date ON invoice (payee_name, invoice_date);
CREATE INDEX IF NOT EXISTS idx_invoice_batch_no ON invoice (batch_no);

-- A reverted batch keeps its row, so that its number is never given again.
CREATE TABLE IF NOT EXISTS reimbursement_batch (
  id INTEGER PRIMARY KEY,
  batch_no TEXT UNIQUE,
  reimbursement_date TEXT,
  import_path TEXT,
  report_json TEXT,
  import_file_hash TEXT,
  import_status TEXT,
  push_status TEXT DEFAULT 'pending',
  push_started_at TEXT,
  push_finished_at TEXT,
  push_message TEXT,
  push_result_json TEXT,
  push_log_path TEXT,
  last_error TEXT,
  updated_at TEXT DEFAULT CURRENT_TIMESTAMP
);

-- Batch lines that are no invoices. A source lies in at most one batch that is not reverted.
CREATE TABLE IF NOT EXISTS reimbursement_source_item (
  id INTEGER PRIMARY KEY,
  batch_no TEXT,
  reimbursement_date TEXT,
  source_type TEXT,
  source_id INTEGER,
  source_no TEXT,
  payee_name TEXT,
  payee_bank TEXT,
  payee_account TEXT,
  amount REAL,
  reimbursement_subject TEXT,
  summary TEXT,
  dept_eco_class TEXT,
  remark TEXT,
  cancelled INTEGER DEFAULT 0,
  cancelled_at TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_source_item_active
  ON reimbursement_source_item (source_type, source_id) WHERE cancelled = 0;
CREATE INDEX IF NOT EXISTS idx_source_item_batch_no ON reimbursement_source_item (batch_no);
