import { fullName } from '#shared/documents/people.ts';
import { fixedTextsEquivalent } from '#shared/records/fixed-data.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import type { Pieces } from '../../core/processes/work.ts';
import { readCard } from '../../patients/patients.ts';
import {
  bodyOf,
  deleteChronicTreatmentList,
  listChronicTreatmentListHistory,
  listChronicTreatmentLists,
  saveChronicTreatmentList,
} from './chronic-lists.ts';
import { replaceField } from './fixed-data.ts';
import { colleaguesCards, findKeepers, hasLists } from './home.ts';
import { moveTexts } from './keepers.ts';
import { giveLists, giveTexts, readTexts, shareType, wordingOf } from './move-texts.ts';

/**
 * A backup has replaced a doctor's database, in which his colleagues had written too. Keeps the later fixed texts and
 * chronic lists of the patients whom they share. Returns the names of those patients.
 */
export async function* keepLaterTexts(here: DoctorData, replaced: Database): Pieces<string[]> {
  const names: string[] = [];
  const cards = new Map(listCards(here.db).map((card) => [card.uuid, card]));
  for (const former of listCards(replaced)) {
    const card = cards.get(former.uuid);
    if (card?.texts === former.texts && card.lists === former.lists) continue;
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
  /** The chronic lists, deleted ones included, with the number of their former states, as JSON. */
  lists: string;
}

const listCards = (db: Database) =>
  db.all<Card>`SELECT id, hex(uuid) AS uuid, isLive, (
      SELECT json_group_object(fixed_data_type_id, text) FROM fixed_data WHERE patient_id = card.id
    ) AS texts, (
      SELECT json_group_array(json_array(id, (
        SELECT count(*) FROM chronic_treatment_list_history WHERE list_id = list.id
      ))) FROM chronic_treatment_lists AS list WHERE patient_id = card.id
    ) AS lists
    FROM (SELECT id, uuid, 1 AS isLive FROM patients UNION ALL SELECT id, uuid, 0 FROM deleted_patients) AS card`;

const nameOf = (db: Database, patientId: number): string => fullName(readCard(db, patientId)!);

/** Makes the later texts of a card the current ones again, with their history. */
function takeLaterTexts(here: DoctorData, patientId: number, replaced: Database, formerId: number): boolean {
  if (!colleaguesCards(here, patientId).length) return false;
  const [texts, later] = [readTexts(here.db, patientId), readTexts(replaced, formerId)];
  let isKept = takeLaterLists(here, patientId, replaced, formerId);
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

/** Repeats the later changes of the card's chronic lists, and adds the later lists. */
function takeLaterLists(here: DoctorData, patientId: number, replaced: Database, formerId: number): boolean {
  return here.db.transaction(() => {
    const known = listChronicTreatmentListHistory(here.db, patientId);
    const later = listChronicTreatmentListHistory(replaced, formerId).reverse();
    let isKept = false;
    for (const list of listChronicTreatmentLists(here.db, [patientId])) {
      const isOfList = (version: { list_id: number }) => version.list_id === list.id;
      const missed = later.filter(isOfList).slice(known.filter(isOfList).length);
      // Whoever has changed the list since the restore finds the later one beside it.
      if (!missed[0] || wordingOf(missed[0].before) !== wordingOf(list)) continue;
      for (const { after, changed_at } of missed) {
        if (after) saveChronicTreatmentList(here, list.id, bodyOf(after, true), undefined, changed_at);
        else deleteChronicTreatmentList(here, list.id, undefined, changed_at);
      }
      isKept ||= !!missed.at(-1)?.after;
    }
    const isAdded = giveLists({ db: replaced, patientId: formerId }, { ...here, patientId }, true);
    return isAdded || isKept;
  });
}

/** The card was made after the backup. */
function leaveToColleague(replaced: DoctorData, patientId: number): boolean {
  const card = { ...replaced, patientId };
  const [keeper] = findKeepers(replaced, patientId);
  return !!keeper && (giveTexts(card, keeper).length > 0 || hasLists(card));
}
