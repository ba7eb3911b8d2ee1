import { addDays } from '#shared/dates.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import type { PatientCard } from '../../patients/patients.ts';

export interface SampleDoctor {
  firstName: string;
  lastName: string;
  providerCode: string;
}

export interface SamplePerson {
  card: PatientCard;
  /** The index of the doctor whose patient he is. */
  doctor: number;
  isDeleted?: boolean;
}

/** What the export holds, to be compared with what an import makes of it. */
export interface SampleCounts {
  people: number;
  visits: number;
  invoices: number;
  scans: number;
  missingScans: number;
}

export interface SampleFile extends SamplePerson {
  id: number;
  visits: { day: string; reason: string; diagnosis: string }[];
  /** What the first visit cost, in cents. */
  invoiced: number;
  /** Some are missing, and some lie in two folders. */
  scan: { name: string; bytes: string; place: 'here' | 'missing' | 'twice' } | null;
}

/** The same practice for the export of every program: whoever moves in from any of them brings the same records. */
export function samplePractice(people: readonly SamplePerson[]): {
  files: SampleFile[];
  counts: SampleCounts;
} {
  const dice = new Dice(people.length);
  const files = people.map((person, index): SampleFile => {
    const id = index + 1;
    const days = Array.from({ length: dice.between(1, 3) }, () =>
      addDays('2024-01-01', dice.between(0, 900)),
    );
    const visits = days.sort().map((day) => ({
      day,
      reason: dice.oneOf(['Toux depuis trois jours', 'Contrôle; tout va bien', 'Douleurs "en barre"']),
      diagnosis: dice.oneOf(['Bronchite', 'Hypertension']),
    }));
    const place = index % 30 === 9 ? 'missing' : index % 30 === 3 ? 'twice' : 'here';
    const name = `${id.toString(16).toUpperCase().padStart(8, '0')}.PDF`;
    const scan =
      index % 3 ? null : { name, bytes: samplePdf(id), place: place as 'here' | 'missing' | 'twice' };
    return { ...person, id, visits, invoiced: 4930, scan };
  });
  const count = (isCounted: (file: SampleFile) => unknown) => files.filter(isCounted).length;
  return {
    files,
    counts: {
      people: people.length,
      visits: files.reduce((sum, file) => sum + file.visits.length, 0),
      invoices: files.length,
      scans: count(({ scan }) => scan && scan.place !== 'missing'),
      missingScans: count(({ scan }) => scan?.place === 'missing'),
    },
  };
}

/** A page without text: its number makes each file another one. */
const samplePdf = (number: number): string =>
  `%PDF-1.4\n% ${number}\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF\n`;
