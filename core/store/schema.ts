/** The file format of the local store. An existing table is left as it is: a column added here reaches new files only. */
export const SCHEMA = `
CREATE TABLE IF NOT EXISTS local_index (
  workspace_id TEXT NOT NULL,
  path TEXT NOT NULL,
  type TEXT NOT NULL,
  size INTEGER NOT NULL DEFAULT 0,
  mtime_ms INTEGER NOT NULL DEFAULT 0,
  inode TEXT,
  sha256 TEXT,
  node_id TEXT,
  revision_id TEXT,
  rev_no INTEGER,
  line_ending TEXT NOT NULL DEFAULT 'lf',
  line_count INTEGER,
  synced_at INTEGER,
  PRIMARY KEY (workspace_id, path)
);
CREATE INDEX IF NOT EXISTS ix_local_sha ON local_index (sha256);

CREATE TABLE IF NOT EXISTS pending_ops (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  op TEXT NOT NULL,
  path TEXT NOT NULL,
  new_path TEXT,
  state TEXT NOT NULL DEFAULT 'queued',
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  session_id TEXT,
  enqueued_at INTEGER NOT NULL,
  next_retry_at INTEGER
);
CREATE INDEX IF NOT EXISTS ix_pending ON pending_ops (workspace_id, state, id);

CREATE TABLE IF NOT EXISTS skipped_files (
  workspace_id TEXT NOT NULL,
  path TEXT NOT NULL,
  reason TEXT NOT NULL,
  size INTEGER,
  ext TEXT,
  detected_at INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, path)
);

CREATE TABLE IF NOT EXISTS sync_cursor (
  workspace_id TEXT PRIMARY KEY,
  cursor INTEGER NOT NULL DEFAULT 0,
  last_sync_at INTEGER
);

CREATE TABLE IF NOT EXISTS annotation_cache (
  id TEXT PRIMARY KEY,
  node_id TEXT,
  payload TEXT NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS knowledge_cache (
  cache_key TEXT PRIMARY KEY,
  base_id TEXT NOT NULL,
  entry_id TEXT NOT NULL,
  payload TEXT NOT NULL,
  bytes INTEGER NOT NULL DEFAULT 0,
  cached_at INTEGER NOT NULL,
  accessed_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS ix_knowledge_cache_base ON knowledge_cache (base_id);
CREATE INDEX IF NOT EXISTS ix_knowledge_cache_entry ON knowledge_cache (entry_id);

CREATE TABLE IF NOT EXISTS settings (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS host_ops (
  request_id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  state TEXT NOT NULL,
  applied_sha256 TEXT,
  result_json TEXT,
  evidence TEXT,
  finished_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS host_proposals (
  proposal_id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  rel_path TEXT NOT NULL,
  base_sha256 TEXT NOT NULL,
  target_sha256 TEXT NOT NULL,
  state TEXT NOT NULL,
  payload_path TEXT NOT NULL,
  added_lines INTEGER NOT NULL DEFAULT 0,
  removed_lines INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS trusted_device_keys (
  device_id TEXT PRIMARY KEY,
  public_key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  label TEXT NOT NULL,
  trusted_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS device_registry (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  device_id TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  created_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS agent_chats (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  title TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  model_id TEXT NOT NULL,
  model_label TEXT NOT NULL,
  orvik_session_id TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS ix_agent_chats_ws ON agent_chats (workspace_id, updated_at);

CREATE TABLE IF NOT EXISTS agent_chat_messages (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  chat_id TEXT NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  meta_json TEXT,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS ix_agent_chat_messages_chat ON agent_chat_messages (chat_id, id);

CREATE TABLE IF NOT EXISTS agent_chat_queue (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  chat_id TEXT NOT NULL,
  text TEXT NOT NULL,
  provider_id TEXT,
  model_id TEXT,
  position REAL NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS ix_agent_chat_queue_chat ON agent_chat_queue (chat_id, position);
`;

/**
 * How many operations wait, counted as they come and go: a book queues thousands, and is asked for them after each step.
 * Only in memory; the file keeps the operations themselves.
 */
export const OP_COUNTS = `
CREATE TEMP TABLE op_counts (
  workspace_id TEXT NOT NULL,
  state TEXT NOT NULL,
  n INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, state)
);
INSERT INTO op_counts SELECT workspace_id, state, COUNT(*) FROM pending_ops GROUP BY workspace_id, state;

CREATE TEMP TRIGGER op_queued AFTER INSERT ON pending_ops BEGIN
  INSERT INTO op_counts VALUES (new.workspace_id, new.state, 1) ON CONFLICT DO UPDATE SET n = n + 1;
END;
CREATE TEMP TRIGGER op_ended AFTER DELETE ON pending_ops BEGIN
  UPDATE op_counts SET n = n - 1 WHERE workspace_id = old.workspace_id AND state = old.state;
END;
CREATE TEMP TRIGGER op_changed AFTER UPDATE OF state ON pending_ops BEGIN
  UPDATE op_counts SET n = n - 1 WHERE workspace_id = old.workspace_id AND state = old.state;
  INSERT INTO op_counts VALUES (new.workspace_id, new.state, 1) ON CONFLICT DO UPDATE SET n = n + 1;
END;
`;
