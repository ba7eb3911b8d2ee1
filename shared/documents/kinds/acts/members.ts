import { isObject } from '../../../json.ts';
import type { ActFilter } from '../../forms/form-def.ts';

/** What an act has besides its code, label and count. Each but "pathology" takes a row of its own on the page. */
export type ActPart = 'rhythm' | 'justification' | 'pathology' | 'medicine';

export interface ActMember {
  /** Follows "Ordonnance médicale : ". */
  title: string;
  actsPerPage: number;
  /** The most acts on one prescription. */
  most?: number;
  /** Millimetres from act to act. */
  pitch: number;
  parts: readonly ActPart[];
  /** The acts on offer, or the one act that is always prescribed. */
  acts: ActFilter | { fixed: ParamedicalAct };
  disclaimer?: string;
  /** For a kind without a `formCode` of its own. */
  formCode?: string;
}

/**
 * The prescriptions that are a list of acts. The nursing title and its most acts, the R1 label and both disclaimers are
 * our own.
 */
export const actMembers = {
  sageFemme: {
    title: 'Actes et services des sages-femmes',
    actsPerPage: 7,
    pitch: 21,
    parts: ['rhythm', 'justification'],
    acts: { code: /^VSF/ },
  },
  psycho: { title: 'Psychomotricité', actsPerPage: 9, pitch: 14, parts: ['rhythm'], acts: { code: /^Y\d/ } },
  ortho: { title: 'Orthophonie', actsPerPage: 9, pitch: 14, parts: ['rhythm'], acts: { code: /^Q\d/ } },
  dietetique: {
    title: 'Diététique',
    actsPerPage: 9,
    pitch: 14,
    parts: ['pathology'],
    acts: { code: /^ZD\d/, nomenclatureNo: '39' },
  },
  psychotherapie: {
    title: 'Psychothérapie',
    actsPerPage: 20,
    pitch: 7,
    parts: [],
    acts: { code: /^SP\d/, nomenclatureNo: '53' },
    disclaimer: 'La prise en charge est soumise aux conditions des statuts de la CNS.',
  },
  soinsInfirmiers: {
    title: 'Soins infirmiers',
    actsPerPage: 7,
    most: 14,
    pitch: 21,
    parts: ['rhythm', 'medicine'],
    acts: { code: /./, nomenclatureNo: '30' },
  },
  rapportR1: {
    title: 'Demande de rapport R1',
    formCode: 'DMOPR101',
    actsPerPage: 1,
    pitch: 7,
    parts: [],
    acts: { fixed: { code: 'R1', label: 'Rapport au médecin traitant', nombre: '1' } },
    disclaimer: 'Je demande que le rapport me soit adressé.',
  },
} as const satisfies Record<string, ActMember>;

/** The nurse's acts that need a medicine and its dosage, by their labels without accents. */
export const medicineActs = /^(injection|perfusion|instillation)|administration d.* medicament/;

export type ActKind = keyof typeof actMembers;

export type ParamedicalAct = Partial<
  Record<
    | 'code'
    | 'label'
    | 'nombre'
    | 'frequence'
    | 'frequenceIntervalle'
    | 'duree'
    | 'dureeIntervalle'
    | 'justification'
    | 'codePathologie'
    | 'medicament'
    | 'dosage',
    string
  >
>;

/** Reads the column `actes`, with every value as a text. Throws unless it is empty or a list. */
export function actsOf(stored: unknown): ParamedicalAct[] {
  const acts: unknown = JSON.parse(String(stored || '[]'));
  if (!Array.isArray(acts)) throw new Error('The stored acts cannot be read');
  return acts
    .filter(isObject)
    .map((act) => Object.fromEntries(Object.entries(act).map(([key, value]) => [key, String(value ?? '')])));
}
