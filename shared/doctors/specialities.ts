import { fold } from '../text.ts';

/** A doctor's row stores the 1-based index into this list, so new specialities go at the end. */
const labels = [
  'Allergologie',
  'Anesthésiologie',
  'Angiologie (médecine vasculaire)',
  'Cardiologie',
  'Chirurgie cardiaque',
  'Chirurgie générale',
  'Chirurgie maxillo-faciale',
  'Chirurgie orthopédique et traumatologie',
  'Chirurgie pédiatrique',
  'Chirurgie plastique',
  'Chirurgie thoracique',
  'chirurgie des vaisseaux',
  'Dermato-vénérologie',
  'Endocrinologie',
  'Gastro-entérologie',
  'Médecine génétique',
  'Gériatrie',
  'Gynécologie et obstétrique',
  'Hématologie générale',
  'Maladies contagieuses',
  'Médecine générale',
  'Médecine interne',
  'Médecine nucléaire',
  'Médecine physique et de réadaptation',
  'Néphrologie',
  'Neurochirurgie',
  'Neurologie',
  'Oncologie médicale',
  'Ophtalmologie',
  'Oto-rhino-laryngologie',
  'Pédiatrie',
  'Pneumologie',
  'Psychiatrie',
  'Psychiatrie infantile',
  'Radiologie',
  'Radiothérapie',
  'Rhumatologie',
  'Urologie',
  'Stomatologie',
  'Orthodontie',
  'Chirurgie buccale',
  'Kinésithérapie',
  'Orthophonie (logopédie)',
  'Soins infirmiers',
  'Sage-femme',
  'Psychomotricité',
  'Diététique',
  'Psychothérapie',
  'Audioprothésiste',
  'Opticien',
  'Optométriste',
  'Orthopédie',
  'Anatomie-pathologique',
  'Biologie clinique',
  'Chimie biologique',
  'Chirurgie dentaire, orale et maxillo-faciale',
  'Chirurgie gastro-entérologique',
  'Dermatologie',
  'Hématologie biologique',
  'Immunologie',
  'Médecine du travail',
  'Médecine tropicale',
  'Microbiologie-bactériologie',
  'Neurophysiologie clinique',
  'Neuropsychiatrie',
  'Pharmacologie',
  'Radiodiagnostic',
  'Santé publique et médecine sociale',
  "Médecine d'urgence",
  'Vénérologie',
  'Médecine du sport',
  'Anesthésie-réanimation',
  'Cardiologie et angiologie',
  'Chirurgie cardio-vasculaire',
  'Chirurgie générale et chirurgie des vaisseaux',
  'Chirurgie vasculaire',
  'Electroradiologie',
  'Endocrinologie, maladies du métabolisme et de la nutrition',
  'Gynécologie-obstétrique',
  'Hématologie',
  'Médecin-dentiste spécialiste en chirurgie buccale',
  'Médecin-dentiste spécialiste en orthodontie',
  'Médecine dentaire',
  'Médecine légale',
  'Médecine physique et réadaptation',
  'Microbiologie',
  'Neuropathologie',
  'Pharmacien',
  'Pharmacien titulaire',
  'Pneumo-phtisiologie',
  'Rééducation et réadaptation fonctionnelles',
  'Santé publique',
  "Traumatologie et Médecine d'Urgence",
];

/** No longer offered, but still the speciality of doctors who chose them. */
const removed = new Set([3, 8, 43, 44, 46, 49, 50, 51]);

export interface Speciality {
  value: string;
  label: string;
  removed?: true;
}

export const doctorSpecialities: readonly Speciality[] = labels.map((label, index) => ({
  value: String(index + 1),
  label,
  ...(removed.has(index + 1) && { removed: true }),
}));

export const specialityLabel = (key: number | null): string | undefined => labels[(key ?? 0) - 1];

/** What a doctor may choose from, in the order of the alphabet. */
export const offeredSpecialities: readonly Speciality[] = doctorSpecialities
  .filter(({ removed }) => !removed)
  .sort((one, other) => one.label.localeCompare(other.label, 'fr', { sensitivity: 'base' }));

/** The speciality that a directory or another program names, whatever its accents and capitals. */
export function specialtyForText(text: string): Speciality | undefined {
  const wanted = folded(text);
  return offeredSpecialities.find(({ label }) => folded(label) === wanted);
}

const folded = (text: string) =>
  fold(text)
    .replace(/[^a-z]+/g, ' ')
    .trim();

interface Doctor {
  specialty_v2: number | null;
  specialty_v2_text: string | null;
}

/**
 * The speciality that was chosen decides, since the text on the letterhead may be worded freely. The text counts where
 * none is chosen: after an import, or for a profession that isn't on the list.
 */
const professionOf = (doctor: Doctor): string =>
  folded(specialityLabel(doctor.specialty_v2) || doctor.specialty_v2_text || '');

/** Dentists bill by tooth. So do oral surgeons, who may have chosen a surgeon's speciality and say it in the text. */
export const isDentist = (doctor: Doctor): boolean =>
  /dentiste|medecine dentaire|^orthodontie$|^chirurgie buccale$/.test(professionOf(doctor)) ||
  /dentiste|medecine dentaire/.test(folded(doctor.specialty_v2_text || ''));

export const isDietitianDoctor = (doctor: Doctor): boolean => /dietet/.test(professionOf(doctor));

/** A practitioner who isn't a physician, and so orders neither medicines nor analyses. */
export const isParamedical = (doctor: Doctor): boolean =>
  /kinesi|orthophon|infirmier|sage femme|psychomot|dietet|^psychotherap/.test(professionOf(doctor));
