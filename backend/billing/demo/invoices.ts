/*
 * Fills a demo doctor's practice with invoices, one day at a time. Codes, prices, payers and
 * patients are loaded once; then each visit draws a patient, his acts and a billing mode, and the
 * matching course adds the later payments and reminders before the invoice is inserted. Refused
 * direct payments go to a history instead. The last day, today, also leaves an estimate and two
 * previews. The draws share one Dice and the course keeps a count, so the order of days and visits
 * matters.
 */
import { randomUUID } from 'node:crypto';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { isCoveredByCns } from '#shared/billing/codes/cns-codes.ts';
import { withOwnCodes } from '#shared/billing/codes/code-tables.ts';
import type { PidSimulation } from '#shared/billing/direct-payment.ts';
import { parseFastText } from '#shared/billing/fast-text.ts';
import {
  type InvoiceAccident,
  writeClassicData,
  writeDirectPaymentData,
} from '#shared/billing/invoices/invoice-data.ts';
import {
  AAA_PAYER_ID,
  classicShares,
  directPaymentShares,
  type OtherPayer,
} from '#shared/billing/payments.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';
import { addDays, daysBetween, localDay, utcMoment } from '#shared/dates.ts';
import { cents, euros, times } from '#shared/money.ts';
import { isPublicHoliday } from '#shared/public-holidays.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { getCnsIndexes } from '../codes/cns-indexes.ts';
import { nomenclatureTables } from '../codes/nomenclature.ts';
import { listOwnCodes } from '../codes/own-codes.ts';
import { createEstimation } from '../estimates/estimates.ts';
import { type ImportedInvoice, importContext, insertImportedInvoice } from '../invoices/imported-invoices.ts';
import { addInvoicePreview } from '../invoices/previews.ts';
import { insertPidHistory } from '../invoices/write-direct-payment.ts';
import { listOtherPayers, otherPayer } from '../payers/payers.ts';
import { courses } from './course.ts';

/** How many patients a demo doctor sees a day, and what he bills them: fast texts with their weights. */
const habits: { patients: number; adults: [number, string][]; children: [number, string][] }[] = [
  {
    patients: 14,
    adults: [
      [40, 'C1'],
      [16, 'C1+WTS11'],
      [9, 'C1+1M11'],
      [7, 'C1+8E01'],
      [3, 'C1+1M11+WTS11'],
      [12, 'V1+K1'],
      [5, 'E30'],
      [3, '3.12'],
      [2, '3.06A'],
    ],
    children: [
      [16, 'C6'],
      [2, 'C6+1M23'],
      [1, 'V10+K1'],
    ],
  },
  {
    patients: 8,
    adults: [
      [40, 'C2'],
      [20, 'C2+8E01'],
      [8, 'C2+8E01+WTS11'],
      [12, 'C2+1P72'],
      [10, 'C2+WTS11'],
      [4, '3.06B'],
    ],
    children: [[1, 'C2']],
  },
];

/** How an act that the CNS covers is billed, by how often that happens. */
const billingModes: [number, 'direct' | 'refused' | 'classic'][] = [
  [61, 'direct'],
  [0.4, 'refused'],
  [38.6, 'classic'],
];

/** Returns a function that bills the patients of a day. Call it with the days in order. */
export function demoBilling(here: DoctorData, index: number): (day: string) => void {
  const { db } = here;
  const { patients, adults, children } = habits[index]!;
  const today = localDay();
  const dice = new Dice(100 + index);
  // Made once per doctor, because it counts his letters across all days: every twentieth is left
  // unpaid for 300 days.
  const course = courses(dice, today);
  const accidents = otherPayer(db, AAA_PAYER_ID);
  // Payers, employees and own codes are read here once, so they must be in the database before
  // this function is called, as seedDemo sees to.
  const employer = listOtherPayers(db).find((payer) => !payer.is_cns);
  const visitors = visitorsOf(db);
  const context = importContext(db);
  const pricing: Pricing = {
    codes: withOwnCodes(nomenclatureTables()['cnsCodesIndexesByCode.json'], listOwnCodes(db)),
    indexes: getCnsIndexes(db),
  };
  const price = (acts: string, day: string) =>
    parseFastText(acts, pricing).map((line) => {
      // K1 gets a drawn number; other acts keep the one from the fast text. The date is set before
      // the number, so that the second change starts from a line already dated.
      const number = line.code === 'K1' ? String(dice.between(2, 15)) : line.number;
      return changeLine(changeLine(line, { dateOfService: day }, pricing), { number }, pricing);
    });

  function billingModeOf({ insurance, isEmployee }: Visitor, age: number, lines: CnsCodeLine[]) {
    // Employees come first, whatever their insurance or acts. The three in ten who aren't drawn
    // are treated like the others below.
    if (isEmployee && dice.chance(0.7)) return 'employer';
    // One act that the CNS doesn't cover makes the whole invoice classic.
    if (insurance !== 'CNS' || !lines.every(({ code }) => isCoveredByCns(pricing.codes, code)))
      return 'classic';
    // Only patients from 18 to 62 are drawn for an accident. The weights of the other modes add up
    // to 100, so they read as percentages.
    return age >= 18 && age < 63 && dice.chance(0.03) ? 'accident' : dice.weighted(billingModes);
  }

  function bill(visitor: Visitor, day: string, at: Date): void {
    const { id, matricule, birthDate } = visitor;
    // Years of 365.25 days are an approximation: 18 years with only four leap days are 6574 days,
    // or 17.998 years, so that patient still counts as 17 on his birthday.
    const age = Math.floor(daysBetween(birthDate, day) / 365.25);
    const isChild = age < 18;
    const lines = price(dice.weighted(isChild ? children : adults), day);
    const mode = billingModeOf(visitor, age, lines);
    const createdAt = utcMoment(at);
    // A function, so that an answer is made only for the direct and refused modes. Children pay
    // nothing themselves, adults 12 %.
    const answer = () => simulation(lines, matricule, day, isChild ? 0 : 0.12);
    if (mode === 'refused') {
      insertPidHistory(here, { patient_id: id, created_at: createdAt, ...refusedPayment(lines, answer()) });
      return;
    }
    // Only the function of the chosen mode is called; running all would use up draws and advance
    // the count of letters. The course is spread last, so that a deposit can replace the full
    // patient amount. For an employer, false rules out the usual payment at the desk and leads to
    // a letter.
    const invoice = {
      direct: () => ({ ...directPayment(lines, answer()), ...course.direct(at) }),
      accident: () => ({ ...classic(lines, accidents, accidentBefore(day, dice)), ...course.accident(at) }),
      employer: () => ({ ...classic(lines, employer), ...course.classic(at, totalOf(lines), false) }),
      classic: () => ({ ...classic(lines), ...course.classic(at, totalOf(lines)) }),
    }[mode]();
    insertImportedInvoice(here, { patientId: id, createdAt, v2: 1, ...invoice }, context);
  }

  return (day) => {
    // Days may lie before a patient's birth, and he mustn't be drawn then. ISO dates compare
    // correctly as text.
    const born = visitors.filter(({ birthDate }) => birthDate < day);
    for (const at of visitsOn(day, patients, dice)) bill(dice.oneOf(born), day, at);
    if (day !== today) return;
    // Only the DB34 line carries a tooth; the others get an empty one.
    const crown = price('DC1+DB34', day).map((line) => ({ ...line, dent: line.code === 'DB34' ? '26' : '' }));
    createEstimation(here, { patientId: born[0]!.id, codesCNS: crown, kind: 'dentaire' });
    // Two are still with the doctor.
    for (const [, acts] of adults.slice(0, 2)) {
      const lines = price(acts, day);
      const preview = { patientId: dice.oneOf(born).id, codesCNS: lines, totalAmount: totalOf(lines) };
      addInvoicePreview({ ...here, user: null }, preview);
    }
  };
}

/**
 * The bounds keep the number at nine digits after the U.
 */
const accidentBefore = (day: string, dice: Dice): InvoiceAccident => ({
  incidentDate: addDays(day, -1),
  incidentNumber: `U${dice.between(1e8, 1e9 - 1)}`,
});

type Written = Omit<ImportedInvoice, 'patientId' | 'createdAt'>;

function classic(lines: CnsCodeLine[], payer?: OtherPayer, accident?: InvoiceAccident): Written {
  // Without a payer, its id and the payment method stay undefined. Otherwise the short name in
  // lower case is the method, until a course sets another: an accident keeps it, while an
  // employer's transfer turns it into 'bank'.
  return {
    isPid: 0,
    data: writeClassicData(lines, accident),
    ...classicShares(totalOf(lines), payer),
    otherPayerId: payer?.id,
    paymentMethod: payer?.short_name.toLowerCase(),
  };
}

/** An answer as the CNS gives it: the patient pays his share of each act, the CNS the rest. */
function simulation(
  lines: CnsCodeLine[],
  matricule: string,
  day: string,
  patientShare: number,
): PidSimulation {
  // The CNS part is what remains after the patient's, so both add up to the tariff whatever the
  // rounding: 50.00 at 12 % gives 6.00 and 44.00. The uuid ties each answer to its act.
  const answers = lines.map(({ uuid, tarif }) => {
    const byPatient = times(cents(tarif), patientShare);
    return {
      identifiantPrestation: uuid,
      nombreActeRembourse: '1',
      partStatutaire: euros(cents(tarif) - byPatient, '.'),
      participationPersonelle: euros(byPatient, '.'),
      montantOpposable: euros(cents(tarif), '.'),
      anomalies: [],
    };
  });
  // Adds up the shares of the acts as they were written, so the total agrees with its lines; 12 %
  // of the whole could differ by a cent.
  const byPatient = answers.reduce((sum, answer) => sum + cents(answer.participationPersonelle), 0);
  const total = {
    identifiantReponseSimulation: randomUUID(),
    idMemoireHonoraire: randomUUID(),
    matricule,
    totalParticipationPersonelle: euros(byPatient, '.'),
    totalPartStatutaire: euros(totalOf(lines) - byPatient, '.'),
    sommeTotale: euros(totalOf(lines), '.'),
    anomalies: [],
    dateEtablissementMemoireHonoraire: day,
    correlationID: `Id-demo-${randomUUID()}`,
  };
  return { total, lines: answers };
}

function directPayment(lines: CnsCodeLine[], answer: PidSimulation): Written {
  return {
    isPid: 1,
    data: writeDirectPaymentData(lines, answer),
    ...directPaymentShares(answer.total),
  };
}

/** The CNS may take a simulation and then refuse the payment. */
function refusedPayment(lines: CnsCodeLine[], { total }: PidSimulation) {
  // The shares are those of the accepted simulation. The refusal only shows in the anomalies,
  // which replace the empty list of the total and are repeated beside it.
  const { patientAmount, cnsAmount } = directPaymentShares(total);
  const anomalies = [{ type: 'Refus', code: 'EXEMPLE', id: '1', motif: 'Exemple de refus' }];
  return {
    pid_id: total.idMemoireHonoraire,
    data: JSON.stringify({
      codesCNS: lines,
      codesNotCNS: [],
      totalResult: { ...total, anomalies },
      anomalies,
    }),
    patient_amount: patientAmount,
    cns_amount: cnsAmount,
  };
}

interface Visitor {
  id: number;
  matricule: string;
  birthDate: string;
  insurance: string;
  isEmployee: 0 | 1;
}

/** Every patient as often as he comes: the old more than the young. */
function visitorsOf(db: Database): Visitor[] {
  const patients = db.all<Visitor>`
    SELECT id, CAST(matricule AS TEXT) AS matricule, birth_date AS birthDate, insurance,
      id IN (SELECT patient_id FROM patient_payer_organizations) AS isEmployee
    FROM patients`;
  return patients.flatMap((patient) => {
    // Repeating a patient is what weights the draw: five entries against two make someone over 65
    // two and a half times as likely. Age is taken as of now, even for visits two years back.
    const isOld = daysBetween(patient.birthDate, localDay()) > 65 * 365;
    return Array.from({ length: isOld ? 5 : 2 }, () => patient);
  });
}

/** How full the practice is from January to December: colds in winter, holidays in August. */
const seasons = [1.2, 1.2, 1.1, 1, 1, 1, 0.8, 0.4, 1, 1.1, 1.1, 1];
const HOUR = 3_600_000;

/** When the patients of a day came. Today some have been there already, whatever day and hour it is. */
function visitsOn(day: string, patients: number, dice: Dice): Date[] {
  const now = new Date();
  const isToday = day === localDay(now);
  const isWeekend = [0, 6].includes(new Date(`${day}T12:00:00`).getDay());
  if (!isToday && (isWeekend || isPublicHoliday(day))) return [];
  // The month picks the season, and the throw varies it by up to 30 % either way: 14 patients in
  // August with a throw of 0.5 make 14 * 0.4 * 1 = 5.6, so 6 visits.
  const count = Math.round(patients * seasons[Number(day.slice(5, 7)) - 1]! * (0.7 + dice.throw() * 0.6));
  const opens = Date.parse(`${day}T08:00:00`);
  // Ten hours from eight o'clock local time are cut into equal slots with one visit somewhere in
  // each, so the visits come out in order. With ten visits, the third falls between ten and
  // eleven.
  const visits = Array.from(
    { length: count },
    (_, index) => new Date(opens + ((index + dice.throw()) / count) * 10 * HOUR),
  );
  if (!isToday) return visits;
  // Visits still to come are dropped. If two or fewer remain, three others take their place, 36,
  // 24 and 12 minutes ago.
  const past = visits.filter((visit) => visit < now);
  return past.length > 2 ? past : [3, 2, 1].map((turn) => new Date(now.getTime() - (turn * HOUR) / 5));
}
