/* What the demo's doctors wrote. All of it is invented. */

/** A visit's reason, findings, diagnosis, treatment and ICD-10 line. */
export type VisitTexts = readonly [
  reason: string,
  findings: string,
  diagnosis: string,
  treatment: string,
  icd10?: string,
];

/**
 * A code, a space and its label, the form of the ICD-10 lines in these visits. The follow-ups and
 * turning points share the constant, so the wording is the same throughout the record.
 */
const diabetes = 'E11.9 Diabète de type 2, sans complication';
/**
 * Where a visit has both diagnoses, this follows the diabetes line after a line break, one code to
 * a line.
 */
const hypertension = 'I10 Hypertension essentielle';

/**
 * seedChronicPatient picks by the number of quarters modulo the length while counting down, so in
 * time these run from the last entry to the first: quarters 47 to 44 would give 3, 2, 1, 0. Adding
 * an entry moves the texts of nearly all quarters. They speak of diabetes as known, which holds
 * because quarters 48 and 47 are turning points and the diagnosis is made in 47.
 */
export const followUps: readonly VisitTexts[] = [
  [
    'Suivi du diabète',
    'Bon état général. Pieds sans lésion, monofilament perçu des deux côtés.',
    'Diabète de type 2 équilibré',
    'Traitement inchangé. HbA1c dans trois mois.',
    diabetes,
  ],
  [
    'Contrôle de la tension',
    'Bruits du cœur réguliers, pas de souffle. Pas d’œdème des chevilles.',
    'Hypertension contrôlée',
    'Poursuivre le traitement. Automesure une semaine par mois.',
    hypertension,
  ],
  [
    'Renouvellement du traitement',
    'Pas de plainte. Marche trente minutes par jour.',
    'Diabète et hypertension stables',
    'Ordonnance pour trois mois.',
    `${diabetes}\n${hypertension}`,
  ],
  [
    'Résultats de la prise de sang',
    'HbA1c en légère hausse. Fonction rénale normale.',
    'Équilibre glycémique à améliorer',
    'Conseils alimentaires. Fond d’œil à prévoir.',
    diabetes,
  ],
];

/** What happened to the chronic patient beside the follow-ups, by the number of quarters ago. */
export const turningPoints: Record<number, VisitTexts> = {
  48: [
    'Première consultation, céphalées le matin',
    'Tension élevée aux deux bras, à trois reprises.',
    'Hypertension artérielle',
    'Ramipril 5 mg le matin. Réduire le sel. Bilan sanguin.',
    hypertension,
  ],
  47: [
    'Soif et fatigue',
    'Glycémie à jeun élevée sur deux prélèvements.',
    'Découverte d’un diabète de type 2',
    'Metformine 500 mg matin et soir. Consultation de diététique.',
    diabetes,
  ],
  30: [
    'Éruption après un antibiotique',
    'Urticaire du tronc au troisième jour d’amoxicilline. Pas de gêne respiratoire.',
    'Allergie aux pénicillines',
    'Arrêt de l’amoxicilline. Cétirizine pendant cinq jours.',
    'L50.0 Urticaire allergique',
  ],
  17: [
    'Douleur du genou droit',
    'Craquements à la flexion, pas d’épanchement.',
    'Gonarthrose droite',
    'Paracétamol. Huit séances de kinésithérapie.',
    'M17.9 Gonarthrose',
  ],
  4: [
    'Douleur et boutons sur le flanc gauche',
    'Vésicules groupées en bande, d’un seul côté.',
    'Zona intercostal',
    'Valaciclovir pendant sept jours. Contrôle dans dix jours.',
    'B02.9 Zona sans complication',
  ],
};

/**
 * Drawn at random for any adult, possibly twice for the same one, so a text must fit every age
 * from 18 and either sex. Some of these visits get no measures, and the findings quote no pressure
 * or weight that could contradict those of the others.
 */
export const everydayVisits: readonly VisitTexts[] = [
  [
    'Toux depuis cinq jours',
    'Ronchi diffus, pas de foyer. Gorge calme.',
    'Bronchite aiguë',
    'Repos, boire beaucoup. Revoir en cas de fièvre.',
    'J20.9 Bronchite aiguë',
  ],
  [
    'Mal de gorge',
    'Pharynx rouge, sans enduit. Test rapide négatif.',
    'Pharyngite virale',
    'Paracétamol si douleur.',
    'J02.9 Pharyngite aiguë',
  ],
  [
    'Mal de dos après un effort',
    'Contracture lombaire. Lasègue négatif, réflexes présents.',
    'Lombalgie commune',
    'Rester en mouvement. Antalgique pendant cinq jours.',
    'M54.5 Lombalgie basse',
  ],
  [
    'Brûlures d’estomac',
    'Abdomen souple, épigastre un peu sensible.',
    'Reflux gastro-œsophagien',
    'Pantoprazole 20 mg pendant quatre semaines.',
    'K21.9 Reflux gastro-œsophagien',
  ],
  [
    'Bilan annuel',
    'Examen sans particularité.',
    'Bonne santé',
    'Prise de sang à jeun. Vaccins à jour.',
    'Z00.0 Examen médical général',
  ],
  [
    'Cheville tordue hier',
    'Œdème de la malléole externe, appui possible.',
    'Entorse bénigne de la cheville',
    'Glace, attelle pendant dix jours.',
    'S93.4 Entorse de la cheville',
  ],
];

/**
 * Repeated for each row of the growth table that the child has reached, so it must suit a baby of
 * one month as well as a child of eight years. The figures come from the row, not from here.
 */
export const childCheckUp: VisitTexts = [
  'Examen de suivi',
  'Développement conforme à l’âge. Auscultation normale.',
  'Enfant en bonne santé',
  'Vaccins vérifiés.',
  'Z00.1 Examen de routine de l’enfant',
];

/**
 * Each is used once, on a random day 20 to 600 days ago, so the order here says nothing about the
 * order in time. Both get a temperature of 38.6. As the child is at least three now, it was about
 * sixteen months old or more at the time.
 */
export const childIllnesses: readonly VisitTexts[] = [
  [
    'Fièvre et mal à l’oreille',
    'Tympan droit rouge et bombé.',
    'Otite moyenne aiguë',
    'Paracétamol selon le poids. Contrôle dans deux jours.',
    'H66.9 Otite moyenne',
  ],
  [
    'Nez qui coule, toux la nuit',
    'Rhinorrhée claire. Poumons libres.',
    'Rhinopharyngite',
    'Lavages de nez.',
    'J00 Rhinopharyngite aiguë',
  ],
];

/** A child's age in months, height, weight and head circumference. */
export const growth: readonly (readonly [months: number, cm: number, kg: number, head?: number])[] = [
  [1, 54, 4.3, 37],
  [4, 63, 6.7, 41],
  [9, 71, 8.6, 44.5],
  [12, 75, 9.4, 45.5],
  [18, 82, 10.7, 47],
  [24, 87, 12, 48],
  [36, 96, 14.2],
  [48, 103, 16.3],
  [60, 110, 18.4],
  [72, 116, 20.5],
  [84, 122, 23],
  [96, 128, 25.6],
];

/**
 * The last two visits tell one story: tooth 16 is opened 62 days ago and its root filled 48 days
 * ago, with the crown still to come. The fixed data set in seedDemo lists that crown as a problem,
 * so the two must change together. The last visit has no fifth text, which leaves its ICD-10 line
 * undefined.
 */
export const dentalVisits: readonly (readonly [daysAgo: number, texts: VisitTexts])[] = [
  [
    740,
    [
      'Contrôle dentaire',
      'Tartre derrière les incisives du bas. Gencives qui saignent au sondage.',
      'Gingivite',
      'Détartrage. Brossettes chaque soir.',
      'K05.1 Gingivite chronique',
    ],
  ],
  [
    380,
    [
      'Sensibilité au froid, en bas à gauche',
      'Carie occlusale de la 36, dent vivante.',
      'Carie de la dentine, 36',
      'Composite sur une face.',
      'K02.1 Carie de la dentine',
    ],
  ],
  [
    62,
    [
      'Douleur nocturne, en haut à droite',
      'La 16 répond longuement au froid. Percussion sensible.',
      'Pulpite irréversible, 16',
      'Ouverture sous anesthésie locale, pansement.',
      'K04.0 Pulpite',
    ],
  ],
  [
    48,
    [
      'Suite du traitement de la 16',
      'Plus de douleur. Canaux secs.',
      'Traitement de racine, 16',
      'Obturation des trois canaux. Couronne à prévoir.',
    ],
  ],
];

/**
 * The first visit adds atorvastatin 20 mg in the evening, and the second, a year later, finds the
 * LDL on target. seedSpecialist puts the same medicine and dose into a treatment list, so a change
 * here must be made there too.
 */
export const specialistVisits: readonly (readonly [daysAgo: number, texts: VisitTexts])[] = [
  [
    410,
    [
      'Avis demandé par le Dr Dolvan',
      'ECG en rythme sinusal. Pouls périphériques présents.',
      'Risque cardiovasculaire élevé',
      'Ajout d’atorvastatine 20 mg le soir.',
      'E78.0 Hypercholestérolémie',
    ],
  ],
  [
    45,
    [
      'Contrôle annuel',
      'Pas de douleur musculaire. LDL dans la cible.',
      'Hypercholestérolémie traitée',
      'Traitement inchangé. Revoir dans un an.',
      'E78.0 Hypercholestérolémie',
    ],
  ],
];

/**
 * One is drawn per chosen adult. The last entry states that no allergy is known, which differs
 * from a field left empty.
 */
export const allergies = [
  'Pollens de graminées',
  'Acariens',
  'Latex',
  'Aspirine (urticaire)',
  'Aucune allergie connue',
];
/**
 * Drawn independently of the allergy, so any two may meet in one record and no entry may
 * contradict one of the others.
 */
export const antecedents = [
  'Appendicectomie',
  'Amygdalectomie dans l’enfance',
  'Fracture du poignet gauche',
  'Père hypertendu',
];

/**
 * The key becomes the template's name and the value its text, under the type for findings. Both
 * doctors get the same set. Object keys can't repeat, which suits the rule that a name is used
 * once per type.
 */
export const findingTemplates = {
  abdomen: 'Abdomen souple et indolore. Pas de masse. Transit normal.',
  cardio: 'Bruits du cœur réguliers, pas de souffle. Pas d’œdème.',
  orl: 'Gorge calme. Tympans normaux. Pas d’adénopathie.',
};
