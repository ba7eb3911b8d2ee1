import { addDays, localDay } from '#shared/dates.ts';
import { fill } from '#shared/documents/fill.ts';
import { normalizeLetterDoctorRecipient } from '#shared/records/letter-recipients.ts';
import type { DemoPractice } from '../core/data/demo-practice.ts';
import { insertText, saveTemplate } from '../prescriptions/prescriptions.ts';
import { listAnalyses } from '../reference/reference.ts';
import { insertLabRequest } from './lab-requests.ts';

const panels = {
  'Bilan annuel': [
    'Hémogramme',
    'Glycémie à jeun',
    'Créatinine',
    'Cholestérol total',
    'Cholestérol HDL',
    'Triglycérides',
  ],
  'Suivi du diabète': ['Glycémie à jeun', 'Hémoglobine glyquée', 'Créatinine'],
  Fatigue: ['Hémogramme', 'Ferritine', 'TSH', 'Vitamine B12', 'Protéine C réactive'],
};

const referral = `Chère consœur,

Je vous adresse {patientName} {patientSurname} pour un avis cardiologique. Un essoufflement à l’effort est apparu il y a deux mois, sans douleur thoracique ni œdème. L’auscultation et l’électrocardiogramme de repos sont sans particularité.

Une échographie et une épreuve d’effort vous paraissent-elles indiquées ?

Bien confraternellement,`;

const cardiologist = normalizeLetterDoctorRecipient({
  id: -1,
  lines: ['Dr Exemple Marie', 'Cardiologie', '1, rue de la Démonstration', 'L-0000 Luxembourg'],
});

/** Lab templates for each doctor; lab requests and a referral for the two adults who have the fullest records. */
export function* seedDemo({ doctors }: DemoPractice): Iterable<number> {
  for (const here of doctors) {
    here.db.transaction(() => {
      const analyses = listAnalyses(here.db);
      const idsOf = (labels: string[]) =>
        analyses.filter(({ label }) => labels.includes(label)).map(({ id }) => id);
      for (const [name, labels] of Object.entries(panels))
        saveTemplate(here, 'analyses', { name }, () => ({ itemIds: idsOf(labels) }));

      const adults = here.db.all<{
        id: number;
      }>`SELECT id FROM patients WHERE birth_date < date('now', '-40 years')
        ORDER BY (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) DESC, id LIMIT 2`;
      const dated = (daysAgo: number) => ({
        created_at: `${addDays(localDay(), -daysAgo)} 10:20:00`,
        isImport: true,
      });
      for (const { id } of adults) {
        const request = (labels: string[], daysAgo: number) =>
          insertLabRequest(here, id, {
            ...dated(daysAgo),
            analysesBlocks: idsOf(labels).map((cnsCodeId) => ({ cnsCodeId })),
          });
        request(panels['Bilan annuel'], 200);
        request(panels.Fatigue, 21);
        const text = fill(
          referral,
          here.db.get<
            Record<string, string>
          >`SELECT name AS patientName, surname AS patientSurname FROM patients WHERE id = ${id}`!,
        );
        insertText(here, id, {
          ...dated(14),
          text,
          is_letter: true,
          letter_recipients: { patient_copies: 1, doctors: [cardiologist] },
        });
      }
    });
  }
  yield 1;
}
