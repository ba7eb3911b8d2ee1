import { fullName } from '#shared/documents/people.ts';
import { fixedTextsEquivalent } from '#shared/records/fixed-data.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import type { Pieces } from '../../core/processes/work.ts';
import { readCard } from '../../patients/patients.ts';
import { replaceField } from './fixed-data.ts';
import { colleaguesCards, findKeepers } from './home.ts';
import { moveTexts } from './keepers.ts';
import { giveTexts, readTexts, shareType } from './move-texts.ts';

/**
 * A backup has replaced a doctor's database, in which his colleagues had written too. Keeps the later fixed texts of the
 * patients whom they share. Returns the names of those patients.
 */
export async function* keepLaterTexts(here: DoctorData, replaced: Database): Pieces<string[]> {
  const names: string[] = [];
  const cards = new Map(listCards(here.db).map((card) => [card.uuid, card]));
  for (const former of listCards(replaced)) {
    const card = cards.get(former.uuid);
    if (card?.texts === former.texts) continue;
    if (card?.isLive) {
      if (takeLaterTexts(here, card.id, replaced, former.id)) names.push(nameOf(here.db, card.id));
    } else if (former.isLive && leaveToColleague({ ...here, db: replaced }, former.id)) {
      names.push(nameOf(replaced, former.id));
    }
    yield;
  }
  return names.sort((one, other) => one.localeCompare(other));
}

interface Card {
  id: number;
  uuid: string;
  isLive: number;
  /** By type, as JSON. */
  texts: string;
}

const listCards = (db: Database) =>
  db.all<Card>`SELECT id, hex(uuid) AS uuid, isLive, (
      SELECT json_group_object(fixed_data_type_id, text) FROM fixed_data WHERE patient_id = card.id
    ) AS texts
    FROM (SELECT id, uuid, 1 AS isLive FROM patients UNION ALL SELECT id, uuid, 0 FROM deleted_patients) AS card`;

const nameOf = (db: Database, patientId: number): string => fullName(readCard(db, patientId)!);

/** Makes the later texts of a card the current ones again, with their history. */
function takeLaterTexts(here: DoctorData, patientId: number, replaced: Database, formerId: number): boolean {
  if (!colleaguesCards(here, patientId).length) return false;
  const [texts, later] = [readTexts(here.db, patientId), readTexts(replaced, formerId)];
  let isKept = false;
  for (const field of later) {
    const own = texts.find(({ typeId }) => typeId === field.typeId);
    // An earlier wording that somebody has chosen since the restore has a history of its own.
    const isLater =
      !own ||
      (own.history.length < field.history.length &&
        field.history.some(({ text }) => fixedTextsEquivalent(text, own.text)));
    if (!isLater || fixedTextsEquivalent(own?.text, field.text) || !shareType(here, field)) continue;
    replaceField(here, patientId, field);
    isKept = true;
  }
  // Fields are never deleted: a colleague keeps the one that is missing, and has perhaps changed it since.
  if (texts.some(({ typeId }) => !later.some((field) => field.typeId === typeId)))
    moveTexts(here, patientId)();
  return isKept;
}

/** The card was made after the backup. */
function leaveToColleague(replaced: DoctorData, patientId: number): boolean {
  const [keeper] = findKeepers(replaced, patientId);
  return !!keeper && giveTexts({ ...replaced, patientId }, keeper).length > 0;
}
