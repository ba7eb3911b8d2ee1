import type { LayoutItem } from './layout.ts';

/** The history category that stands for everything. */
export const ALL_CATEGORIES = 'Tout';

export const CONSULTATIONS = 'Consultations';

/** The categories of the record lists, as layouts store them. */
export const recordListCategories = [
  'OrdonnanceMedicale',
  'Letters',
  'medicationsList',
  'analysesList',
  'otherFiles',
  'ImagerieMedicale',
  'Compression',
  'AidesVisuelles',
  'Kinesitherapies',
  'SageFemmes',
  'Psychomotricites',
  'Orthophonies',
  'Dietetiques',
  'Psychotherapies',
  'SoinsInfirmiers',
  'RapportsR1',
  'CertificatesScolare',
  'CertificatesTravail',
  'CertificatesFamiliales',
  'CertificatesMaternite',
  'CertificatesPresence',
  'CertificatesDrivingLicense',
  'CertificatesForeignerMedical',
  'CertificatesArmee',
  'CertificatesCureMondorf',
  'CertificatesSchengen',
  'DemandesAnapathDermato',
  'DemandesAnapathGeneral',
  'DemandesCytoGyneco',
  'DemandesGenetique',
  'DemandesRitalinInitiale',
  'DemandesProtocolesCns',
  'DemandesAssuranceDependance',
  'DemandesTransfertEtranger',
  'DemandesAdapto',
  'DemandesCarteStationnement',
  'DemandesRepriseProgressive',
  'DeclarationsSoinsPalliatifs',
] as const;

/** The consultations that hold data of one type. */
export const consultationCategory = (typeId: number): string => `consultation:${typeId}`;

export function consultationTypeOf(category: string): number | undefined {
  const id = /^consultation:(\d+)$/.exec(category)?.[1];
  return id === undefined ? undefined : Number(id);
}

/** The categories to which a history list is limited, or null when it shows them all. */
export const limitedCategories = ({ categories }: Pick<LayoutItem, 'categories'>): string[] | null =>
  Array.isArray(categories) && categories.length > 0 && !categories.includes(ALL_CATEGORIES)
    ? categories
    : null;
