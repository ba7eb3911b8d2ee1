/*
 * Turns what is not tied to a single visit into records: the four fixed texts, two memos and one
 * chronic list holding its successive states. permanentRecords is a generator that reads the
 * tables linked to the patient's number and yields in that order, with a left-out entry first for
 * each empty allergy. The helpers below it build one line of text per row, or an empty string or
 * nothing when the row says nothing. Dates are year-first strings throughout, so plain string
 * comparison puts them in order.
 */
import { localDay, printedDay } from '#shared/dates.ts';
import {
  importDay,
  isTrueCell,
  joinBlocks,
  joinLines,
  plausibleDay,
  printed,
  recordId,
  textOrRtf,
  titleText,
  valueText,
} from '#shared/imports/values.ts';
import type { Database } from '../../core/database.ts';
import type { FixedText, ImportRecord, LeftOut, MedicineLine } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { administrativeMemo } from './card.ts';
import { rowsOf } from './store.ts';

/** What MediPro keeps about a patient for good: fixed texts, memos and the chronic treatments. */
export function* permanentRecords(db: Database, patient: StagedRow): Generator<ImportRecord | LeftOut> {
  const id = patient.id_patients!;
  const ofPatient = (table: Parameters<typeof rowsOf>[1]) => rowsOf(db, table, 'PATIENT_ID_', id);
  const undated = { at: `${localDay()} 00:00:00`, isUndated: true };
  const pathologies = pathologyTexts(db, ofPatient('pathologies'));
  const allergies = ofPatient('allergie').map((row) => allergyLine(db, row));
  // allergyLine gives an empty string when a row has neither an allergen nor a remark; each such
  // row is reported instead of vanishing silently.
  for (const line of allergies) if (!line) yield { kind: 'left-out', because: 'empty', what: 'Allergie' };
  const texts: Record<FixedText, string> = {
    problems: joinBlocks([textOrRtf(patient.Important), pathologies.current]),
    allergies: joinLines(allergies),
    antecedents: antecedents(patient, pathologies.earlier, ofPatient('dispositifs')),
    vaccinations: joinLines(ofPatient('vaccin').map(vaccinationLine)),
  };
  // The reference is made of the patient's number and the type, as in "patient:12:allergies", so
  // it does not change with the day of the import as the date does.
  for (const [type, text] of Object.entries(texts))
    if (text)
      yield {
        ...undated,
        kind: 'fixed-text',
        reference: `patient:${id}:${type}`,
        type: type as FixedText,
        text,
      };

  const memos = {
    memo: administrativeMemo(patient, contactLines(ofPatient('tierces'))),
    notes: textOrRtf(patient.Notes),
  };
  for (const [name, text] of Object.entries(memos))
    if (text) yield { ...undated, kind: 'memo', reference: `patient:${id}:${name}`, text };

  const treatments = ofPatient('ttt_chronique');
  const versions = chronicVersions(db, treatments);
  // The versions come oldest first, so the last one dates the list. A single row with a plausible
  // creation day is enough for the list to count as dated, even if other versions have a guessed
  // day.
  if (versions.length)
    yield {
      kind: 'chronic-list',
      reference: `patient:${id}:chronic`,
      at: `${versions.at(-1)!.date} 00:00:00`,
      isUndated: !treatments.some((row) => plausibleDay(row.date_creation)),
      name: null,
      versions,
    };
}

/** The current pathologies, and the earlier ones by their type. */
function pathologyTexts(db: Database, rows: readonly StagedRow[]) {
  const users = db.all<StagedRow>`SELECT username, firstname, lastname FROM own_utilisateurs`;
  // Ignores case but otherwise needs the whole name, in either order, or the username. A name with
  // a title in front does not match, and the doctor then stays in the text.
  const isUser = (name: string) =>
    users.some(({ username, firstname, lastname }) =>
      [username, `${firstname} ${lastname}`, `${lastname} ${firstname}`].some(
        (known) => known?.toLowerCase() === name.toLowerCase(),
      ),
    );
  const lines = rows
    .filter(({ designation }) => valueText(designation))
    .map((row) => {
      const since = importDay(row.date_AP);
      // A start before 1900 or from 2100 on gives way to the day the row was created: "1899-12-31"
      // sorts below "1900", and "2100-01-01" sorts above "2100".
      const day = since && since >= '1900' && since < '2100' ? since : importDay(row.date_creation);
      const doctor = valueText(row.medecin_charge);
      // Whatever is not empty, 0, faux or false counts as yes, in upper or lower case.
      const isLong = !/^(0|faux|false)?$/i.test(valueText(row.ALD));
      const text = [
        printedDay(day),
        `${valueText(row.designation)}${isLong ? ' (ALD)' : ''}`,
        printed(row.date_FP) && `jusqu'au ${printed(row.date_FP)}`,
        doctor && !isUser(doctor) && `médecin en charge : ${doctor}`,
      ];
      // A pathology without a day gets "9999" and so sorts after all the dated ones.
      return {
        day: day ?? '9999',
        isEarlier: isTrueCell(row.ancienne),
        type: valueText(row.type),
        text: text.filter(Boolean).join(' — '),
      };
    })
    .sort((one, other) => (one.day < other.day ? -1 : one.day > other.day ? 1 : 0));
  return {
    current: joinLines(lines.filter(({ isEarlier }) => !isEarlier).map(({ text }) => text)),
    earlier: lines.filter(({ isEarlier }) => isEarlier),
  };
}

/** Under one heading a kind, in the order in which the record shows them. */
function antecedents(
  patient: StagedRow,
  earlier: readonly { type: string; text: string }[],
  devices: readonly StagedRow[],
): string {
  const kinds = [
    { heading: 'Antécédents chirurgicaux', column: 'ANT_chirurgicaux', pattern: /chirurg|opérat/i },
    { heading: 'Antécédents médicaux', column: 'ANT_medicaux', pattern: /médica|medica/i },
    { heading: 'Antécédents familiaux', column: 'ANT_familiaux', pattern: /famil/i },
  ];
  // The types that fit none of the three patterns. A type that fits two, such as "médicaux et
  // chirurgicaux", is not among them: its lines appear under both headings, because each pattern
  // filters the whole list.
  const others = earlier.filter(({ type }) => !kinds.some(({ pattern }) => pattern.test(type)));
  // The three fixed kinds come first, then one section for each remaining type in order of its
  // first appearance, then the devices. A device without a day sorts first here, since its day is
  // an empty string, unlike a pathology without one.
  const sections = [
    ...kinds.map(({ heading, column, pattern }) => ({
      heading,
      lines: [
        textOrRtf(patient[column]),
        ...earlier.filter(({ type }) => pattern.test(type)).map(({ text }) => text),
      ],
    })),
    ...[...new Set(others.map(({ type }) => type))].map((type) => ({
      heading: type && `Antécédents (${type})`,
      lines: others.filter((one) => one.type === type).map(({ text }) => text),
    })),
    {
      heading: 'Dispositifs médicaux',
      lines: devices
        .filter(({ description }) => valueText(description))
        .map((row) => ({
          day: importDay(row.date_creation) ?? '',
          text: [printed(row.date_creation), valueText(row.description)].filter(Boolean).join(' — '),
        }))
        .sort((one, other) => (one.day < other.day ? -1 : one.day > other.day ? 1 : 0))
        .map(({ text }) => text),
    },
  ];
  return joinBlocks(
    sections.map(({ heading, lines }) => {
      const text = joinLines(lines);
      // The heading is added only to a section with text, so that a kind without entries leaves no
      // bare heading.
      return text && joinLines([heading, text]);
    }),
  );
}

function allergyLine(db: Database, row: StagedRow): string {
  // Goes from the allergy through its links to the allergen types. A type with titre "Médicament"
  // and nom "Pénicilline" and the symptom "urticaire" give "Médicament Pénicilline (urticaire)";
  // without a type, the trim leaves just "(urticaire)".
  const allergens = rowsOf(db, 'nn_allergies', 'ALLERGIE_ID_', row.id_allergie ?? null).map((link) => {
    const [type] = rowsOf(db, 'type_allergies', 'id_type_allergies', link.TYPEALLERGIES_ID_ ?? null);
    const name = [type?.titre, type?.nom].map(valueText).filter(Boolean).join(' ');
    const symptom = valueText(link.symptome);
    return symptom ? `${name} (${symptom})`.trim() : name;
  });
  return [allergens.filter(Boolean).join(', '), textOrRtf(row.Remarque)].filter(Boolean).join(' — ');
}

const vaccinationLine = (row: StagedRow): string =>
  [
    printed(row.date),
    titleText(row.vaccin),
    valueText(row.lot) && `lot ${valueText(row.lot)}`,
    textOrRtf(row.remarque),
  ]
    .filter(Boolean)
    .join(' — ');

function contactLines(rows: readonly StagedRow[]): string {
  // A row without a name is dropped even if it has a telephone number. Identical lines are merged
  // at the end, but the same person with two numbers keeps two lines.
  const lines = rows.flatMap((row) => {
    const name = [row.nom, row.prenom].map(valueText).filter(Boolean).join(' ');
    const label = /^mt$/i.test(valueText(row.type)) ? 'Médecin traitant' : 'Contact';
    const phone = valueText(row.telephone);
    return name ? `${label} : ${name}${phone ? ` (${phone})` : ''}` : [];
  });
  return joinLines([...new Set(lines)]);
}

/** The states of the list of chronic treatments, the oldest first. */
function chronicVersions(db: Database, rows: readonly StagedRow[]) {
  // Without a number a state can be neither placed among the others nor joined to its medicines,
  // so it is skipped. The number is converted because as text "10" would sort before "9".
  const known = rows.flatMap((row) => {
    const id = recordId(row.id_traitement_chronique);
    return id ? { id: Number(id), row, day: plausibleDay(row.date_creation) } : [];
  });
  const dated = known.flatMap(({ id, day }) => (day ? { id, day } : []));
  /** A state without a date is as old as the one before it, else as the one after it. */
  const guess = (id: number) => {
    const before = dated.filter((one) => one.id < id).map(({ day }) => day);
    const after = dated.filter((one) => one.id >= id).map(({ day }) => day);
    // Takes the latest day among the lower numbers, else the earliest among the higher, else
    // today. If only state 2 has a day, 2019-03-01, then states 1 and 3 both get it, and the sort
    // by number on equal days keeps them as 1, 2, 3.
    return before.sort().at(-1) ?? after.sort()[0] ?? localDay();
  };
  const versions = known
    .map(({ id, row, day }) => {
      const lines = rowsOf(db, 'nn_ttt_chron', 'TRAITEMENT_ID_', row.id_traitement_chronique!)
        .sort((one, other) => Number(one.id_nn) - Number(other.id_nn))
        .flatMap((line) => medicineLine(db, line) ?? []);
      // A treatment written as free text becomes one last line, with the whole text as its name.
      const free = textOrRtf(row.Traitement_Libre);
      if (free) lines.push({ name: free, instructions: '', quantity: 1, cnsId: null });
      return { id, date: day ?? guess(id), lines };
    })
    .sort((one, other) => (one.date < other.date ? -1 : one.date > other.date ? 1 : one.id - other.id));
  // An emptied list is a change too, but only as the last one.
  const filled = versions.filter(({ lines }, index) => lines.length || index === versions.length - 1);
  // If no state has a medicine there is no history to show, and permanentRecords yields no chronic
  // list.
  if (!filled.some(({ lines }) => lines.length)) return [];
  // Keeps a state only if its lines differ from the one before, so each run of equal states keeps
  // its first date: A in 2019, A in 2020 and B in 2021 give A in 2019 and B in 2021. The first
  // state compares with undefined and stays. As empty states in between are already gone, A,
  // empty, A becomes a single A.
  return filled
    .filter(({ lines }, index) => JSON.stringify(lines) !== JSON.stringify(filled[index - 1]?.lines))
    .map(({ date, lines }) => ({ date, lines }));
}

/** A line of a prescription or of the chronic treatments; null without a medicine's name. */
export function medicineLine(db: Database, row: StagedRow): MedicineLine | null {
  const [medicine] = rowsOf(db, 'medicaments', 'id_medicament', row.MEDICAMENT_ID_ ?? null);
  // What the line itself says goes before the medicine it links to, here and for the code below,
  // so a line with its own name needs no link.
  const name = valueText(row.nom) || valueText(medicine?.nom);
  if (!name) return null;
  return {
    name,
    instructions: valueText(row.posologie),
    quantity: Number(recordId(row.quantite) ?? 1),
    cnsId: recordId(row.code_cns) ?? recordId(medicine?.code_cns),
  };
}
