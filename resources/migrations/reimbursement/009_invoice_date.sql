-- Each new invoice is compared with those of its day, not with those of all past years.
CREATE INDEX IF NOT EXISTS idx_invoice_date ON invoice (invoice_date);
