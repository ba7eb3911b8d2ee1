/** Says what is wrong with the wording of a text in one language, as far as a pattern can tell. */
export function wordingFaults(key, language, texts) {
  const text = texts[language];
  const faults = rules
    .filter(
      ([languages, fault, , french]) =>
        languages.includes(language) && fault.test(text) && (french?.test(texts.fr) ?? true),
    )
    .map(([, , advice]) => advice);
  if (language === 'lb') {
    for (const [, word, next] of text.matchAll(endings)) {
      if (keepsN(next) !== word.toLowerCase().endsWith('n'))
        faults.push(`“${word} ${next}” breaks the n-rule`);
    }
  }
  if (!settled.has(`${key} ${language}`)) return faults.map((fault) => `${fault} (${language}: “${text}”)`);
  return faults.length ? [] : [`needs no exception in tools/wording.mjs any more (${language})`];
}

/** The languages, the fault, what to write, and for which French texts if not for all. */
const rules = [
  ['fr de en lb', /(?<=\p{L})'(?=\p{L})/u, 'write the apostrophe as ’'],
  ['fr de en lb', /"/, 'write quotes as « », “ ” or „ “'],
  [
    'fr de en lb',
    /\((s|n|en|er|se|ën)\)/,
    'give `count` and one text for each of defaultValue_one and _other',
  ],
  ['fr', /nº/i, 'write n°'],
  ['en', /\b(color|favorite|recogniz|license|specialty)/i, 'use the British spelling'],
  ['de', /Akte/, 'a “fiche” is a Karteikarte', /^(?!.*dossier).*\bfiches?\b/i],
  ['de', /Herausgeber/, 'an “éditeur” is a Hersteller'],
  ['lb', /vum \{\{(name|doctors?|p)\}\}/, 'not everybody is a man: put the name after a colon'],
  ['lb', /(?<!\p{L})ze [aeiouäëé]/iu, 'write z’ before a vowel'],
  ['lb', /Direktbezuelung/, 'say Direktbezuelen'],
  ['lb', /Rappell(?!\p{L})/u, 'say Rappel'],
  ['lb', /fest(en)? Donnéeë/i, 'say fix Donnéeën'],
  ['lb', /(?<!der)bäisetz/i, 'say derbäisetzen'],
  ['lb', /fa[ck]turéier|ofreche?n[et]/i, 'say verrechnen'],
  ['lb', /(?<!\p{L})(de|dëse|kee|e|vum|säi|Äre) Matricule/iu, 'Matricule is feminine'],
  ['lb', /CIM-10/, 'say ICD-10'],
  ['lb', /Objet/, 'say Sujet'],
  ['lb', /Brouillon/, 'say Entworf'],
  ['lb', /Printer/, 'say Drécker'],
];

/** Luxembourgish words that lose their n before most consonants: those in -en, and these, with and without it. */
const pairs =
  'den de deen dee en e een ee keen kee vun vu an a kann ka schonn scho ginn gi dann da wann wa hunn hu säin säi mäin mäi wien wie';
const endings = new RegExp(
  `(?<![\\p{L}’}-])(\\p{L}*[eë]n|${pairs.replaceAll(' ', '|')}) „?(?!charge)(\\p{L}+)(?![\\p{L}_])`,
  'giu',
);

/** An abbreviation counts as it is spoken: "den SMS", but "de GMX". */
function keepsN(next) {
  const isSpelled = /^\p{Lu}{2,4}$/u.test(next);
  return (isSpelled ? /^[aeioudflhmnrstxz]/i : /^[aeiouyäëéèöündtzh]/i).test(next);
}

/** These texts are given word for word, and keep their spelling. */
const settled = new Set(
  `
cnsDocuments.accident fr
cnsMemoire.field.lieuExecution fr
cnsMemoire.notSent fr
cnsReport.left fr
cnsReport.moved fr
cnsTemplatesPage.loadFailed fr
cnsTemplatesPage.validation.ageUnitLabel fr
cnsTemplatesPage.validation.establishment fr
cnsTemplatesPage.validation.manualRemarquesWhy fr
cnsTemplatesPage.validation.otherNomenclature fr
cnsTemplatesPage.validation.unknownCodes fr
cnsTemplatesPage.validation.unmappedSpecialty fr
doctorSettings.color en
headerPatientMenu.certDrivingLicense en
healthCharts.measurementsCount_one en
healthCharts.measurementsCount_other en
labTrends.restoring fr
labTrends.resultsCount_one en
labTrends.resultsCount_other en
labTrends.undated fr
labTrends.unreadable en
notes.deleteOtherFailed en
notificationsPage.ocrAction en
patientLayoutBuilder.blocks.titleColor en
patientLayoutBuilder.history.loadFailed fr
patientLayoutBuilder.workLeaveCertificate.alreadyAdded en
patientLayoutBuilder.workLeaveCertificate.favoritesTitle en
patientLayoutBuilder.workLeaveCertificate.noFavorites en
patientLayoutBuilder.workLeaveCertificate.removeFavorite en
revokeWorkLeave.motifPlaceholder fr
revokeWorkLeave.revokeType fr
soinsInfirmiersModal.days fr
soinsInfirmiersModal.weeks fr
`
    .trim()
    .split('\n'),
);
