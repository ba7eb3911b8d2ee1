import { isDoctorOnline, keepAgendaOnline } from '../../agenda/agenda.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import {
  releaseBackendPatientId,
  setPatientBackendId,
  setPatientRemoteTempId,
} from '../../patients/patients.ts';

interface Links {
  id: number;
  uuid: string;
  isLive: number;
  /** In the patient app. */
  account: number | null;
  /** In the online agenda. */
  entry: number | null;
}

/**
 * Gives the cards the patients whom they stood for outside before a backup replaced the database. A link that was removed
 * since would send the next prescription to a stranger's app.
 */
export function keepLaterLinks(here: DoctorData, replaced: Database): void {
  const { db } = here;
  const known = listLinks(replaced);
  const later = new Map(known.map((card) => [card.uuid, card]));
  const taken = new Set(known.flatMap(({ account, isLive }) => (isLive ? account : [])));
  db.transaction(() => {
    // Online, these ids are other people's.
    if (keepAgendaOnline(here, replaced))
      for (const table of [sql`patients`, sql`deleted_patients`])
        db.run`UPDATE ${table} SET remote_temp_id = NULL`;
    const cards = listLinks(db).map((card) => {
      const now = later.get(card.uuid) ?? { ...card, isLive: 0 };
      // A card that had gone since gets back what no other one has.
      return { card, now: !now.isLive && taken.has(now.account) ? { ...now, account: null } : now };
    });
    for (const { card, now } of cards) {
      if (!card.account || card.account === now.account) continue;
      const holder = cards.find((other) => other.now.account === card.account);
      releaseBackendPatientId(here, card.account, holder?.card.id);
    }
    for (const { card, now } of cards)
      if (now.account && card.account !== now.account) setPatientBackendId(here, card.id, now.account);
    // The entries of an offline agenda came back with the database.
    if (!isDoctorOnline({ ...here, db: replaced })) return;
    const moved = cards.filter(({ card, now }) => card.entry !== now.entry);
    for (const { card } of moved) if (card.entry) setPatientRemoteTempId(db, null, card.entry);
    for (const { card, now } of moved) if (now.entry) setPatientRemoteTempId(db, card.id, now.entry);
  });
}

const listLinks = (db: Database) =>
  db.all<Links>`SELECT id, hex(uuid) AS uuid, backend_patient_id AS account, remote_temp_id AS entry, 0 AS isLive
    FROM deleted_patients UNION ALL
    SELECT id, hex(uuid), backend_patient_id, remote_temp_id, 1 FROM patients`;
