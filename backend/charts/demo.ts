/*
 * Fills the demo practice with two perio exams of one patient, the later one with a lower severity
 * so that the charts show an improvement.
 */
import { addDays, localDay } from '#shared/dates.ts';
import { allTeeth, isInterdental, newChart, type PerioChartData, siteKeys } from '#shared/perio/chart.ts';
import { type DemoSeed, Dice } from '../core/data/demo-practice.ts';
import { insert } from '../core/database.ts';

/** Two exams of the patient who waits for a crown: before the periodontal treatment, and six months after it. */
export const seedDemo: DemoSeed = function* ({ doctors: [{ db }] }) {
  // The patient is found by the beginning of a memo, so that memo has to be stored before this
  // runs.
  const patientId = db.value<number>`SELECT patient_id FROM patient_memos WHERE text LIKE 'Appréhende les soins%'`;
  for (const [daysAgo, severity] of [
    [200, 1],
    [20, 0.45],
  ] as const) {
    const day = addDays(localDay(), -daysAgo);
    // Created on the day of the exam, hence neither exam is editable today.
    const times = { created_at: `${day} 09:00:00`, updated_at: `${day} 09:00:00` };
    insert(db, 'perio_exams', {
      patient_id: patientId,
      exam_date: day,
      data_json: JSON.stringify(chartOf(severity)),
      ...times,
    });
  }
  yield 1;
};

/** The same mouth each time; pockets and bleeding follow the severity. */
function chartOf(severity: number): PerioChartData {
  // Both exams start from the same seed. Another throw inside the loop would shift the values that
  // follow it.
  const dice = new Dice(26);
  const chart = newChart();
  for (const fdi of allTeeth) {
    const isMolar = fdi % 10 >= 6;
    const sites = siteKeys.map((site) => {
      // A throw of 0.9 between two molars gives 0.81 * 6 = 4.86 at severity 1, so a depth of 2 + 5
      // = 7. At 0.45 it is 2.19, so a depth of 4.
      const pocket = dice.throw() ** 2 * (isMolar ? 6 : 3) * (isInterdental(site) ? 1 : 0.4) * severity;
      const findings = { bop: dice.chance(0.1 + pocket / 5), plaque: dice.chance(0.35 * severity) };
      return [site, { ppd: 2 + Math.round(pocket), gm: isMolar ? dice.between(0, 2) : 0, ...findings }];
    });
    chart.teeth[fdi] =
      fdi % 10 === 8 ? { status: 'missing' } : { status: 'present', sites: Object.fromEntries(sites) };
  }
  // Teeth 36 and 26 were given sites above, and Object.assign keeps these.
  Object.assign(chart.teeth[36]!, { status: 'implant' });
  Object.assign(chart.teeth[26]!, { furcation: { b: 2, m: 1 }, mobility: 1 });
  return chart;
}
