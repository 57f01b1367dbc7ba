-- The few invoices that wait for reimbursement are found without reading those of all past years.
CREATE INDEX IF NOT EXISTS idx_invoice_status ON invoice (status);
