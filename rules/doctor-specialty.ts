/*
 * Translates the numeric speciality of a doctor into the key that the specialty rules compare. The
 * number is looked up in a table first, then a dentist is recognised by `isDentist`, and
 * professions that bill by another nomenclature are reported by their label. What remains is
 * flagged as unmapped, so that an unknown speciality can be told from a missing one.
 */
import { isDentist, specialityLabel } from '#shared/doctors/specialities.ts';

export interface LivreBleuSpecialty {
  /** The key that the rules compare. */
  key: string | null;
  /** The doctor has a speciality that the rules don't know. */
  unmapped: boolean;
  /** The doctor's profession bills by this other nomenclature. */
  otherNomenclature: string | null;
}

export function livreBleuSpecialtyOf(
  doctor: Parameters<typeof isDentist>[0] | null | undefined,
): LivreBleuSpecialty {
  // A missing speciality gives NaN or 0. Neither is in a list or above 0, so it doesn't count as
  // unmapped.
  const id = Number(doctor?.specialty_v2);
  const mapped = Object.keys(specialities).find((key) => specialities[key]!.includes(id));
  const key = mapped ?? (doctor && isDentist(doctor) ? 'dentiste' : null);
  // `|| null` also turns an empty label into null; without a key, such a doctor then counts as
  // unmapped.
  const otherNomenclature = (otherProfessions.includes(id) && specialityLabel(id)) || null;
  return { key, unmapped: id > 0 && !key && !otherNomenclature, otherNomenclature };
}

/** The numbers are those of `doctorSpecialities`. */
const otherProfessions = [42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 54, 55, 59, 63, 86];
/**
 * A number stands under one key only, so the order of the keys doesn't matter.
 */
const specialities: Record<string, number[]> = {
  allergologie: [1],
  'anesthesie-rea': [2, 72],
  angiologie: [3],
  cardiologie: [4, 73],
  'chirurgie-cardiaque': [5, 74],
  chirurgie: [6, 75],
  'chirurgie-maxillo-faciale': [7, 56],
  orthopedie: [8, 52],
  'chirurgie-pediatrique': [9],
  'chirurgie-plastique': [10],
  'chirurgie-thoracique': [11],
  'chirurgie-vasculaire': [12, 76],
  dermatologie: [13, 58, 70],
  endocrinologie: [14, 78],
  'gastro-entero': [15],
  'medecine-genetique': [16],
  geriatrie: [17],
  'gyneco-obstet': [18, 79],
  hematologie: [19, 80],
  'maladies-contagieuses': [20],
  generaliste: [21],
  'medecine-interne': [22],
  'medecine-nucleaire': [23],
  'medecine-physique': [24, 85],
  nephrologie: [25],
  neurochirurgie: [26],
  neurologie: [27],
  oncologie: [28],
  ophtalmo: [29],
  orl: [30],
  pediatrie: [31],
  pneumologie: [32, 90],
  psychiatrie: [33],
  'psychiatrie-infantile': [34],
  radiologie: [35, 67, 77],
  radiotherapie: [36],
  rhumatologie: [37],
  urologie: [38],
  stomatologie: [39],
  dentiste: [40, 41, 81, 82, 83],
  'chirurgie-gastro': [57],
  immunologie: [60],
  neuropsychiatrie: [65],
  'reeducation-fonct': [91],
};
