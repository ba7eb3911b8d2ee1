import { addColumns, inOrder, script } from './makers.ts';

/** The conversations as the online service last listed them, and what is on its way to it. */
export const step = inOrder(
  script(`
    CREATE TABLE chat_conversations (
      backend_patient_id INTEGER PRIMARY KEY,
      conversation_id INTEGER NOT NULL,
      external_patient_id INTEGER,
      last_message_at TEXT,
      last_message_id INTEGER,
      last_message_sender_role TEXT,
      last_personal_message_id INTEGER,
      last_personal_sender_role TEXT,
      doctor_unread_count INTEGER NOT NULL DEFAULT 0,
      doctor_muted INTEGER NOT NULL DEFAULT 0,
      doctor_dismissed_message_id INTEGER,
      doctor_last_read_message_id INTEGER,
      blocked INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX idx_chat_conversations_last ON chat_conversations (last_message_at);
    CREATE TABLE chat_sends (
      client_msg_id TEXT PRIMARY KEY,
      backend_patient_id INTEGER NOT NULL,
      content TEXT NOT NULL,
      tried_at TEXT NOT NULL
    );
  `),
  addColumns('chat_messages_cache', {
    is_unreadable: 'INTEGER NOT NULL DEFAULT 0',
    reply_excerpt: 'TEXT',
  }),
);
