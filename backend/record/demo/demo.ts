/*
 * Fills the databases of two demo doctors with invented records whose dates count back from today.
 * The first doctor gets three detailed records, the second the specialist's side of one of them,
 * and both get random visits for other adults. The work is a generator that yields its progress as
 * a fraction, so it advances only while the caller iterates. One Dice passes through all the
 * steps, so adding, removing or moving a draw shifts what later steps receive.
 */
import { addDays, daysBetween, localDay } from '#shared/dates.ts';
import { defaultHistoryActions, historyActionKeys } from '#shared/records/layout/history-actions.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { type Measurements, measurementsText } from '#shared/records/measures.ts';
import { type DemoPractice, Dice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { demoMedicines } from '../../reference/reference.ts';
import { insertConsultationData } from '../consultations/consultations.ts';
import { addConsultationDataTemplate } from '../consultations/templates.ts';
import { createChronicTreatmentList, importChronicTreatmentList } from '../fixed-data/chronic-lists.ts';
import { saveFixedDataWithConflicts } from '../fixed-data/fixed-data.ts';
import { findFixedDataHome } from '../fixed-data/home.ts';
import { memos } from '../memos.ts';
import { identityOf, patientIdsOf } from '../patient-store.ts';
import { setPatientHeaderDisplay, writeRecordSetting } from '../settings.ts';
import * as texts from './visits.ts';

/** The ids of the types in a new database. */
const visitType = { reason: 1, findings: 2, diagnosis: 3, measures: 4, treatment: 5, icd10: 11 };
/**
 * The keys are also the only field names that setFixedData accepts.
 */
const fixedType = { problems: 1, treatments: 2, allergies: 3, antecedents: 4 };

/**
 * The age is a fraction, days since birth divided by 365.25, so a child of 9.4 already lies
 * outside a limit of 9.
 */
interface Card {
  id: number;
  birthDate: string;
  age: number;
}

/** Three full records, of which the colleague shares the chronic patient's, and a few visits for most other adults. */
export function* seedDemo({ doctors: [first, second] }: DemoPractice): Iterable<number> {
  const dice = new Dice(16);
  const cards = cardsOf(first);
  // The two databases number their patients separately, so a patient is found at the colleague's
  // by identity, not by id. The result is undefined if there is no identity or no such patient
  // there.
  const idAtColleague = ({ id }: Card) => {
    const identity = identityOf(first.db, id);
    return identity ? patientIdsOf(second.db, identity)[0] : undefined;
  };
  // This patient must exist in both databases, as the specialist's visits are written to the
  // second one. The three searches take the first match and rely on there being one: without it,
  // reading the id below would throw.
  const chronic = cards.find((card) => card.age >= 58 && idAtColleague(card))!;
  const child = cards.find(({ age }) => age >= 3 && age <= 9)!;
  const dental = cards.find(({ age }) => age >= 25 && age <= 55)!;
  first.db.transaction(() => {
    seedChronicPatient(first, chronic.id, dice);
    seedChild(first, child, dice);
    for (const [days, visit] of texts.dentalVisits) addVisit(first, dental.id, daysAgo(days), visit, dice);
    setFixedData(first, dental.id, { problems: 'Couronne à poser sur la 16', allergies: 'Latex' });
    addMemo(first, dental.id, 60, 'Appréhende les soins : prévoir un rendez-vous long.');
  });
  for (const doctor of [first, second]) setLayout(doctor);
  const shared = idAtColleague(chronic)!;
  // A transaction covers one database, so the colleague's part needs its own.
  second.db.transaction(() => seedSpecialist(second, shared, dice));
  yield 0.2;
  // The detailed records get no random visits on top. The child needs no mention here, since
  // everyone under 18 is skipped anyway.
  seedEverydayRecords(first, [chronic.id, dental.id], dice);
  yield 0.7;
  seedEverydayRecords(second, [shared], dice);
  yield 1;
}

/** The classic layout, with the ICD-10 codes that the demo's visits hold under their diagnosis, the dictation and charts. */
function setLayout(here: DoctorData): void {
  // The template is a shared object, and the splice and push below would otherwise change it for
  // all its other users.
  const layout = structuredClone(classicTemplate.layout);
  const visit = layout.columns[1]!.items;
  const diagnosis = visit.findIndex(({ type }) => type === visitType.diagnosis);
  // The codes go directly below the diagnosis. If the column had no diagnosis, findIndex would
  // give -1 and they would land at its top.
  visit.splice(diagnosis + 1, 0, {
    component: 'consultationData',
    type: visitType.icd10,
    height: 15,
    unit: '%',
  });
  // The options are spread last, so they can replace a default: the dictation gets a height of 90
  // instead of 45.
  const chart = (component: string, options: object) => ({
    component,
    height: 45,
    unit: '%' as const,
    ...options,
  });
  const items = [
    chart('aiDictation', { height: 90 }),
    chart('labCharts', { analyses: ['hba1c', 'egfr', 'ldl'] }),
    chart('healthCharts', { parameters: ['bloodPressure', 'weight'] }),
    chart('growthCharts', { charts: ['height', 'weight'] }),
  ];
  layout.columns.push({ items, width: 20, unit: '%' });
  writeRecordSetting(here, 'layout', layout);
  // Whoever tries the demo should find every form without visiting the settings.
  writeRecordSetting(here, 'historyActions', {
    ...defaultHistoryActions,
    showInMenu: historyActionKeys,
    showInPanel: ['text', 'medications', 'analyses'],
  });
  setPatientHeaderDisplay(here, { ...classicTemplate.headerConfig, showPrintButton: true });
}

/** Pinned patients come first, so that the full records are easy to find. */
const cardsOf = ({ db }: DoctorData): Card[] =>
  db.all`SELECT id, birth_date AS birthDate, (julianday('now') - julianday(birth_date)) / 365.25 AS age
    FROM patients WHERE birth_date IS NOT NULL AND no_matricule IS NOT 1
    ORDER BY id IN (SELECT patient_id FROM pinned_patients) DESC, id`;

function seedChronicPatient(here: DoctorData, id: number, dice: Dice): void {
  // Counts down so that the visits are inserted from the oldest to the newest, 49 in all.
  for (let quarters = 48; quarters >= 0; quarters--) {
    // A turning point takes the place of the follow-up in its quarter. The others rotate: quarter
    // 46 gives 46 % 4 = 2, the renewal of the prescription.
    const visit = texts.turningPoints[quarters] ?? texts.followUps[quarters % texts.followUps.length]!;
    // The extra 12 to 30 days keep even quarter 0 in the past, and vary too little to swap two
    // visits that are 91 days apart. The pressure falls along a curve: 48² / 70 rounds to 33, so
    // it starts around 161 and ends around 128. The weight drops from about 92 to 80 kg, give or
    // take one.
    addVisit(here, id, daysAgo(quarters * 91 + dice.between(12, 30)), visit, dice, {
      ...vitalSigns(dice, 128 + Math.round(quarters ** 2 / 70)),
      tai: '170',
      poi: (80 + quarters / 4 + dice.between(-10, 10) / 10).toFixed(1),
    });
  }
  const problems = 'Diabète de type 2\nHypertension artérielle';
  setFixedData(here, id, { problems, allergies: 'Aucune allergie connue' });
  const later = {
    problems: `${problems}\nGonarthrose droite`,
    allergies: 'Pénicillines (urticaire sous amoxicilline)',
    antecedents: 'Cholécystectomie\nTabac arrêté depuis quinze ans\nMère diabétique',
  };
  // The visit about the knee in quarter 17 lies 12 to 30 days before this date, so the arthrosis
  // is already diagnosed when it is entered here.
  setFixedData(here, id, later, `${daysAgo(17 * 91)} 09:30:00`);

  const line = demoMedicines(here);
  const ramipril = line('Ramipril 5 mg', '1 comprimé le matin');
  const metformin = (mg: number) => line(`Metformine ${mg} mg`, '1 comprimé matin et soir');
  // The first version starts on the same day as the later fixed data, 1547 days ago. The second
  // raises the metformin from 500 to 850 mg.
  importChronicTreatmentList(here, id, {
    name: 'Traitement de fond',
    versions: [
      { date: daysAgo(17 * 91), blocks: [metformin(500), ramipril] },
      { date: daysAgo(650), blocks: [metformin(850), ramipril], texts: ['Bandelettes de glycémie'] },
    ],
  });
  addMemo(here, id, 200, 'Préfère les rendez-vous du matin. Entend mal au téléphone.');
}

/** The colleague has no fixed data of his own for the patient, so he shares the first doctor's. */
function seedSpecialist(here: DoctorData, id: number, dice: Dice): void {
  for (const [days, visit] of texts.specialistVisits)
    addVisit(here, id, daysAgo(days), visit, dice, vitalSigns(dice, 132));
  const blocks = [demoMedicines(here)('Atorvastatine 20 mg', '1 comprimé le soir')];
  createChronicTreatmentList(here, id, { name: 'Prévention cardiovasculaire', blocks });
  addMemo(here, id, 45, 'Apporter le carnet d’automesure au prochain contrôle.');
}

function seedChild(here: DoctorData, { id, birthDate }: Card, dice: Dice): void {
  const daysOld = daysBetween(birthDate, localDay());
  // The rows must stay in ascending order of age, because the first one the child has not reached
  // ends the loop. At 1461 days old, 48 months make 1459 days, which is more than 1458, so the
  // last check-up is the one at 36 months.
  for (const [months, cm, kg, head] of texts.growth) {
    const days = Math.round(months * 30.4);
    if (days > daysOld - 3) break;
    // Rows from 36 months on have no head circumference, and it stays undefined there.
    const measures = { tai: String(cm), poi: String(kg), head: head?.toString() };
    addVisit(here, id, addDays(birthDate, days), texts.childCheckUp, dice, measures);
  }
  // The child is at least three years old, so 600 days ago is still well after the birth.
  for (const visit of texts.childIllnesses)
    addVisit(here, id, daysAgo(dice.between(20, 600)), visit, dice, { temp: '38.6' });
  setFixedData(here, id, { allergies: 'Arachide', antecedents: 'Naissance à terme, sans complication' });
}

function seedEverydayRecords(here: DoctorData, except: readonly number[], dice: Dice): void {
  here.db.transaction(() => {
    for (const { id, age } of cardsOf(here)) {
      // The dice are thrown only for patients who pass the first two tests; about seven in ten of
      // those get visits.
      if (age < 18 || except.includes(id) || !dice.chance(0.7)) continue;
      // Drawn once per patient, outside the loop, so that height and weight do not jump from visit
      // to visit.
      const body = { tai: String(dice.between(160, 186)), poi: String(dice.between(58, 92)) };
      for (let left = dice.between(1, 5); left > 0; left--) {
        const measures = dice.chance(0.6) ? { ...vitalSigns(dice, 122), ...body } : {};
        addVisit(here, id, daysAgo(dice.between(3, 1100)), dice.oneOf(texts.everydayVisits), dice, measures);
      }
      // A patient whose fixed data has its home with the other doctor is left out, so nothing is
      // written to a shared entry from here.
      if (dice.chance(0.5) && findFixedDataHome(here, id).doctor === here.doctor)
        setFixedData(here, id, {
          allergies: dice.oneOf(texts.allergies),
          antecedents: dice.oneOf(texts.antecedents),
        });
    }
    // The names must still be free, since addConsultationDataTemplate refuses a taken one. A
    // second run on the same database would stop here.
    for (const [name, text] of Object.entries(texts.findingTemplates))
      addConsultationDataTemplate(here, { consultation_data_type_id: visitType.findings, name, text });
  });
}

const daysAgo = (days: number): string => addDays(localDay(), -days);

/**
 * The diastolic value follows from the systolic one: 128 gives 77, plus or minus 4. Both spreads
 * are drawn separately.
 */
const vitalSigns = (dice: Dice, systolic: number): Measurements => ({
  sys: String(systolic + dice.between(-6, 6)),
  dia: String(Math.round(systolic * 0.6) + dice.between(-4, 4)),
  pou: String(dice.between(62, 82)),
});

/**
 * Stores the five texts and the measures as one consultation at a random time of the day. A date
 * without a time is read as midnight UTC, so getUTCDay gives its weekday in any time zone, where
 * getDay could give the day before. Sunday is 0 and goes back two days, Saturday is 6 and goes
 * back one; other days stay.
 */
function addVisit(
  here: DoctorData,
  patientId: number,
  day: string,
  [reason, findings, diagnosis, treatment, icd10]: texts.VisitTexts,
  dice: Dice,
  measures: Measurements = {},
): void {
  // The practice is closed at weekends: such a visit moves to the Friday before.
  const weekday = addDays(day, { 0: -2, 6: -1 }[new Date(day).getUTCDay()] ?? 0);
  const time = `${dice.oneOf(['08', '09', '10', '11', '14', '15', '16'])}:${dice.oneOf(['00', '20', '40'])}:00`;
  const id = insertConsultationData(here, patientId, {
    createdAt: `${weekday} ${time}`,
    data: {
      [visitType.reason]: reason,
      [visitType.findings]: findings,
      [visitType.diagnosis]: diagnosis,
      [visitType.measures]: measurementsText(measures),
      [visitType.treatment]: treatment,
      [visitType.icd10]: icd10,
    },
  });
  // Stored in time, or its acts would be billed under its day.
  here.db.run`UPDATE consultation_data SET inserted_at = created_at WHERE id = ${id}`;
}

/**
 * Only the fields that are given are passed on, under the ids of their types.
 */
function setFixedData(
  here: DoctorData,
  id: number,
  fields: Partial<Record<keyof typeof fixedType, string>>,
  at?: string,
): void {
  const items = Object.entries(fields).map(([name, text]) => ({
    fixed_data_type_id: fixedType[name as keyof typeof fixedType],
    text,
  }));
  saveFixedDataWithConflicts(here, id, items, at);
}

/**
 * Both times are the same, so the memo looks unedited since it was written.
 */
function addMemo(here: DoctorData, id: number, days: number, text: string): void {
  const at = `${daysAgo(days)} 10:15:00`;
  memos.insert(here, id, { text, created_at: at, updated_at: at });
}
