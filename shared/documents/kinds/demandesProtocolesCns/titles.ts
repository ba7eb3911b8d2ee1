/** The CNS protocols in menu order. The menus need these names at start-up; the fields load with the form. */
export const protocolTitles = {
  'ritalin-prolongation': {
    label: 'Ritalin — demande de prolongation',
    nom: 'Demande de prolongation — stimulants pour le traitement du TDAH',
    titre:
      'Demande de prolongation de prise en charge par l’assurance maladie de médicaments du type stimulants du système nerveux central dans le cadre du traitement du trouble déficit de l’attention / hyperactivité',
  },
  repatha: { label: 'Repatha', titre: 'Demande de prise en charge du médicament REPATHA' },
  praluent: { label: 'Praluent', titre: 'Demande de prise en charge du médicament PRALUENT' },
  leqvio: { label: 'Leqvio', titre: 'Demande de prise en charge du médicament LEQVIO' },
  nilemdo: { label: 'Nilemdo', titre: 'Demande de prise en charge du médicament NILEMDO' },
  nustendi: { label: 'Nustendi', titre: 'Demande de prise en charge du médicament NUSTENDI' },
  'oxymetre-de-pouls': {
    label: 'Oxymètre de pouls',
    titre: 'Demande de prise en charge du dispositif médical OXYMÈTRE DE POULS',
  },
  'hydrolysats-proteines': {
    label: 'Hydrolysats poussés de protéines',
    titre: 'Demande de prise en charge des hydrolysats poussés de protéines',
  },
  'produits-dietetiques': {
    label: 'Produits diététiques à base d’a.a. synthétiques libres',
    titre: 'Demande de prise en charge des produits diététiques à base d’a.a. synthétiques libres',
  },
  ontozry: { label: 'Ontozry', titre: 'Demande de prise en charge du médicament ONTOZRY' },
};

/**
 * Derived from the object's keys, so an entry added there becomes a valid key wherever this type
 * is used.
 */
export type ProtocolKey = keyof typeof protocolTitles;

/**
 * Object.hasOwn looks at own keys only, so 'toString' is refused although the in operator would
 * find it on the prototype. On true the compiler narrows the string to ProtocolKey, which lets
 * callers index by it.
 */
export const isProtocol = (key: string): key is ProtocolKey => Object.hasOwn(protocolTitles, key);

/**
 * Prefers nom where an entry has one, else takes titre: 'ritalin-prolongation' gives its nom,
 * 'repatha' its titre. An unknown key gets a general title instead of an exception.
 */
export function protocolTitleOf(key: string): string {
  if (!isProtocol(key)) return 'Demande de prise en charge';
  const titles = protocolTitles[key];
  // Not every entry has nom, so the in test is what lets the compiler accept titles.nom.
  return 'nom' in titles ? titles.nom : titles.titre;
}
