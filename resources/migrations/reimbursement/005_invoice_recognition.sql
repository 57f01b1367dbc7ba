-- Files in the import folder that were read and wait for the user.
CREATE TABLE IF NOT EXISTS pending_files (
  id INTEGER PRIMARY KEY,
  file_path TEXT NOT NULL UNIQUE,
  file_name TEXT,
  file_size INTEGER,
  file_hash TEXT,
  ocr_engine_version TEXT,
  rule_version TEXT,
  parse_type TEXT,
  parse_reason TEXT,
  parse_detail TEXT,
  parsed_data TEXT,
  mismatch_fields TEXT,
  updated_at TEXT
);

-- What was last read from a file of this content, wherever it lay.
CREATE TABLE IF NOT EXISTS ocr_result_cache (
  id INTEGER PRIMARY KEY,
  file_hash TEXT NOT NULL UNIQUE,
  file_name TEXT,
  file_size INTEGER,
  ocr_engine_version TEXT,
  rule_version TEXT,
  parse_type TEXT,
  parse_reason TEXT,
  parse_detail TEXT,
  parsed_data TEXT,
  mismatch_fields TEXT,
  ocr_raw TEXT,
  updated_at TEXT
);
