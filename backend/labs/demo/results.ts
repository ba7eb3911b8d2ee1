/* Sample data: the values and the reference ranges are made up for the demo. */
import { Dice } from '../../core/data/demo-practice.ts';

/**
 * `ref` becomes the file names and the reference number in the XML, so it must differ between the
 * results of a doctor. A missing `status` is written as 'Complet'.
 */
export interface DemoResult {
  ref: string;
  title: string;
  status?: 'Partiel' | 'Complet';
  receivedAt: Date;
  /** A lab result has rows. An imaging report has only the lines of its page. */
  rows?: ReturnType<typeof rowsOf>;
  lines?: string[];
  /** The result names somebody who has no card. */
  isStranger?: true;
}

/**
 * The bounds themselves count as normal. A null `low` means that the analysis has only an upper
 * bound.
 */
const analyses = {
  hb: ['Hémoglobine', 'g/dl', 1, 12, 16],
  wbc: ['Leucocytes', 'G/l', 1, 4, 10],
  platelets: ['Plaquettes', 'G/l', 0, 150, 400],
  hba1c: ['HbA1c', '%', 1, 4, 6],
  glucose: ['Glycémie à jeun', 'mg/dl', 0, 70, 100],
  creatinine: ['Créatinine', 'mg/dl', 2, 0.6, 1.2],
  sodium: ['Sodium', 'mmol/l', 0, 135, 145],
  potassium: ['Potassium', 'mmol/l', 1, 3.5, 5.1],
  cholesterol: ['Cholestérol total', 'mg/dl', 0, null, 200],
  ldl: ['Cholestérol LDL', 'mg/dl', 0, null, 130],
  hdl: ['Cholestérol HDL', 'mg/dl', 0, 40, 90],
  triglycerides: ['Triglycérides', 'mg/dl', 0, null, 150],
  tsh: ['TSH', 'mUI/l', 2, 0.3, 4.2],
  t4: ['T4 libre', 'ng/dl', 2, 0.9, 1.7],
} satisfies Record<string, [name: string, unit: string, decimals: number, low: number | null, high: number]>;

/**
 * Formats the figures as they are printed, with a decimal comma. For `hb: 10.9` this gives '10,9',
 * the reference '12,0 - 16,0' and the alarm 'L', because 10.9 is below 12.
 */
function rowsOf(values: Partial<Record<keyof typeof analyses, number>>) {
  return Object.entries(values).map(([key, exact]) => {
    const [name, unit, decimals, low, high] = analyses[key as keyof typeof analyses];
    const written = (figure: number) => figure.toFixed(decimals).replace('.', ',');
    // Rounded before the comparison, so that the alarm fits the printed figure. A creatinine of
    // 1.204 is shown as 1,20 and isn't above 1.2, so it gets no alarm.
    const value = Number(exact.toFixed(decimals));
    // An LDL of 174 has no lower bound: its reference reads '< 130' and its alarm is 'H'.
    const reference = low === null ? `< ${written(high)}` : `${written(low)} - ${written(high)}`;
    return {
      name,
      value: written(value),
      unit,
      reference,
      alarm: value > high ? 'H' : value < (low ?? 0) ? 'L' : undefined,
    };
  });
}

/**
 * Counts back from the moment of the call. The sample lists are therefore built by functions, and
 * stay recent however long the program has been running.
 */
const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000);

/** What has arrived lately, for each of the two doctors. */
export const recentResults = (): DemoResult[][] => [
  [
    {
      ref: 'DEMO-1-01',
      title: 'HÉMATOLOGIE',
      status: 'Partiel',
      receivedAt: hoursAgo(2),
      rows: rowsOf({ hb: 10.9, wbc: 6.4, platelets: 284 }),
    },
    {
      ref: 'DEMO-1-02',
      title: 'BIOCHIMIE',
      receivedAt: hoursAgo(27),
      rows: rowsOf({ glucose: 92, creatinine: 0.84, sodium: 140, potassium: 4.3 }),
    },
    {
      ref: 'DEMO-1-03',
      title: 'BILAN LIPIDIQUE',
      receivedAt: hoursAgo(3),
      isStranger: true,
      rows: rowsOf({ cholesterol: 186, ldl: 108, hdl: 57, triglycerides: 104 }),
    },
    { ref: 'DEMO-1-04', title: 'THYROÏDE', receivedAt: hoursAgo(74), rows: rowsOf({ tsh: 1.84, t4: 1.21 }) },
  ],
  [
    {
      ref: 'DEMO-2-01',
      title: 'BILAN LIPIDIQUE',
      receivedAt: hoursAgo(5),
      rows: rowsOf({ cholesterol: 252, ldl: 174, hdl: 51, triglycerides: 136 }),
    },
    {
      ref: 'DEMO-2-02',
      title: 'Échographie abdominale',
      receivedAt: hoursAgo(26),
      lines: [
        'Foie de taille normale, aux contours réguliers.',
        'Vésicule sans calcul. Reins et rate sans particularité.',
        'Conclusion : examen normal.',
      ],
    },
    {
      ref: 'DEMO-2-03',
      title: 'HÉMATOLOGIE',
      receivedAt: hoursAgo(52),
      rows: rowsOf({ hb: 14.2, wbc: 7.1, platelets: 231 }),
    },
  ],
];

/** Twice a year for ten years, oldest first. The values follow the record: more metformin after a slow rise. */
export function diabetesFollowUp(): DemoResult[] {
  const dice = new Dice(21);
  // The 21 values set the number of results. They peak at 8.2 and then drop to 7.4.
  const hba1cs = [
    7.8, 7.4, 7.0, 6.8, 6.7, 6.6, 6.8, 6.7, 6.9, 7.1, 7.0, 7.2, 7.3, 7.5, 7.6, 7.9, 8.2, 7.4, 7.0, 6.9, 6.8,
  ];
  return hba1cs.map((hba1c, index) => {
    // Before the random spread, LDL falls by 2 with each result, from 148 to 108.
    const ldl = 148 - index * 2 + dice.between(-8, 8);
    const hdl = dice.between(42, 51);
    // Rises and falls with the HbA1c: 7.8 gives about 172 before the spread, and 6.6 about 145.
    const triglycerides = hba1c * 22 + dice.between(-15, 15);
    // The first result lies 20 × 182 + 35 = 3,675 days back, and the last one 35 days.
    const receivedAt = hoursAgo(((hba1cs.length - 1 - index) * 182 + 35) * 24);
    // Changes the date in place, which is fine because `hoursAgo` has just created it. The results
    // arrive between 14:00 and 14:59 local time.
    receivedAt.setHours(14, dice.between(0, 59));
    // The references run from DEMO-1-10 to DEMO-1-30 and so don't collide with the same doctor's
    // recent DEMO-1-01 to DEMO-1-04. Total cholesterol is computed from the other three lipids, so
    // that the figures of a result fit together.
    return {
      ref: `DEMO-1-${10 + index}`,
      title: 'SUIVI DU DIABÈTE',
      receivedAt,
      rows: rowsOf({
        hba1c,
        glucose: hba1c * 24 - 35 + dice.between(-8, 8),
        creatinine: 0.86 + index * 0.012 + dice.between(-4, 4) / 100,
        potassium: dice.between(40, 48) / 10,
        cholesterol: ldl + hdl + triglycerides / 5,
        ldl,
        hdl,
        triglycerides,
      }),
    };
  });
}
