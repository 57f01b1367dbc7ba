-- What the travel service last said of each registration. It stays on this PC.
CREATE TABLE IF NOT EXISTS travel_application_cache (
  id INTEGER PRIMARY KEY,
  server_id INTEGER NOT NULL UNIQUE,
  school_id INTEGER,
  application_no TEXT,
  server_updated_at TEXT,
  payload_json TEXT,
  settings_json TEXT,
  pulled_at TEXT
);

-- The unit's own copy: the version first received, its correction and its void.
-- Both PCs derive `sync_uid` from `server_id`, so that their two rows are one record.
CREATE TABLE IF NOT EXISTS travel_application_edit (
  id INTEGER PRIMARY KEY,
  server_id INTEGER NOT NULL UNIQUE,
  application_no TEXT,
  registration_json TEXT,
  settings_json TEXT,
  base_server_updated_at TEXT,
  edited_json TEXT,
  edited_at TEXT,
  voided_at TEXT,
  sync_uid TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS uniq_sync_uid_travel_application_edit
  ON travel_application_edit (sync_uid) WHERE sync_uid IS NOT NULL;
