import { localMoment, printedDay } from '#shared/dates.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { storeDocument } from '../store-document.ts';
import { pdfFromTextPages } from './text-pdf.ts';

const MEDICAL_REPORTS = 3;
const NOTE = 'Document fictif, pour la démonstration.';

/** A pile of post that waits to be filed at the first doctor, and a letter that is filed at the colleague. */
export async function* seedDemo({ doctors: [here, colleague] }: DemoPractice): AsyncIterable<number> {
  const first = seniorOf(here);
  await scan(here, 40, { details: { title: 'Courrier du jour' } }, [
    [
      'Consultation d’orthopédie',
      `Concerne : ${first.line}`,
      '',
      'Chère consœur,',
      'J’ai examiné votre patient pour une douleur du genou droit, présente depuis trois mois.',
      'La radiographie montre une arthrose débutante, sans épanchement.',
      'Je propose douze séances de kinésithérapie, puis un contrôle.',
    ],
    [
      'Certificat d’incapacité de travail',
      `Concerne : ${first.line}`,
      '',
      'Durée : cinq jours. Sortie autorisée.',
    ],
    [
      'Mutuelle : demande de remboursement',
      `Membre : ${first.line}`,
      '',
      'À faire signer par le médecin traitant.',
    ],
  ]);
  const second = seniorOf(colleague);
  const details = { title: 'Lettre de cardiologie', contentType: MEDICAL_REPORTS };
  await scan(colleague, 180, { patient: second.id, details }, [
    [
      'Consultation de cardiologie',
      `Concerne : ${second.line}`,
      '',
      'Cher confrère,',
      'L’électrocardiogramme et l’échographie de ce jour sont sans particularité.',
      'La tension est bien réglée : le traitement reste le même. Contrôle dans un an.',
    ],
  ]);
  yield 1;
}

async function scan(
  data: DoctorData,
  minutesAgo: number,
  { patient, details }: { patient?: number; details: { title: string; contentType?: number } },
  pages: string[][],
): Promise<void> {
  const scanned = new Date(Date.now() - minutesAgo * 60_000);
  const bytes = await pdfFromTextPages(pages.map((lines) => [...lines, '', NOTE]));
  await storeDocument(data, {
    source: 'scan',
    parts: [{ name: `scan-${scanned.getTime()}.pdf`, bytes }],
    patient,
    details: { ...details, createdAt: localMoment(scanned) },
    notify: 'unread',
    isImport: true,
  });
}

/** The patient over 58 who has the fullest record. */
function seniorOf({ db }: DoctorData) {
  const { id, surname, name, born } = db.get<{ id: number; surname: string; name: string; born: string }>`
    SELECT id, surname, name, birth_date AS born FROM patients WHERE no_matricule IS NOT 1
    ORDER BY birth_date < date('now', '-58 years') DESC,
      (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) DESC, id`!;
  return { id, line: `${surname} ${name} (${printedDay(born)})` };
}
