/*
 * Holds the words and codes that the form and the printed page of a transfer abroad share, so that
 * both work with the same choices. The form offers the labels and keeps the keys or values; the
 * page looks up what was kept and prints the matching label. Rewording a label therefore leaves
 * saved answers readable, while changing a key or value cuts them off from their label.
 */
import { text } from '../../../screen-text.ts';

export const transferAbroadTitle = 'Demande d’autorisation préalable d’un transfert à l’étranger';

/**
 * The order fixes both the form's fields and the rows of the printed grid. The page leaves room
 * for exactly five rows, from 196.5 to 226.5, so a sixth kind would run into the transport
 * paragraph unless the layout moves too.
 */
export const transferTreatmentKinds = {
  consultation: text('demandeTransfertEtrangerModal.consultation', 'Consultation'),
  examenSpecial: text(
    'demandeTransfertEtrangerModal.examenSpecial',
    'Examen spécial (imagerie, biologie, électrophysiologie, etc.)',
  ),
  ambulatoire: text('demandeTransfertEtrangerModal.ambulatoire', 'Traitement ambulatoire'),
  stationnaire: text('demandeTransfertEtrangerModal.stationnaire', 'Traitement stationnaire'),
  cureThermale: text('demandeTransfertEtrangerModal.cureThermale', 'Cure thermale'),
};

/**
 * The page compares the stored value with these and prints no unit when none matches.
 */
export const transferDurationUnits = [
  { value: 'jours', label: text('soinsInfirmiersModal.days', 'jour(s)') },
  { value: 'semaines', label: text('soinsInfirmiersModal.weeks', 'semaine(s)') },
  { value: 'mois', label: text('soinsInfirmiersModal.months', 'mois') },
];

/** Keeps up to three digits: "12a45" is 124. */
export const durationOf = (typed: string): string => typed.replace(/\D/g, '').slice(0, 3);

/**
 * Serves as the label of the choice on screen and, through its french property, as the heading on
 * paper.
 */
export const attestationHeading = text(
  'demandeTransfertEtrangerModal.attestation',
  '7) Par sa signature, le médecin atteste que les prestations dont la prise en charge est demandée :',
);

/** The sentences are our wording. */
export const attestations = [
  {
    value: 'a',
    label: text(
      'demandeTransfertEtrangerModal.attestationA',
      'a) ne peuvent pas être données au Luxembourg dans un délai médicalement acceptable',
    ),
    bold: text('demandeTransfertEtrangerModal.attestationABold', 'ne peuvent pas être données'),
  },
  {
    value: 'b',
    label: text('demandeTransfertEtrangerModal.attestationB', 'b) peuvent être données au Luxembourg'),
    bold: text('demandeTransfertEtrangerModal.attestationBBold', 'peuvent être données'),
  },
  {
    value: 'c',
    label: text(
      'demandeTransfertEtrangerModal.attestationC',
      'c) poursuivent un traitement commencé auprès du prestataire à l’étranger',
    ),
    bold: text('demandeTransfertEtrangerModal.attestationCBold', 'poursuivent un traitement commencé'),
  },
];

/** The highly specialised and costly equipment. Each one's code is its place in the list, in two digits. */
export const heavyEquipmentList = [
  'Equipement de coronarographie par cathétérisme',
  'Ensemble de dispositifs de radiothérapie',
  'Tomographe à émission de positrons',
  'Caisson d’oxygénothérapie hyperbare',
  'Equipement de lithotritie extracorporelle',
  'Prone-table',
  'Equipements de neurochirurgie pour stéréotaxie neurologique et endoscopie intra ventriculaire',
  'Equipements servant à la fécondation in-vitro',
  'Equipement propre à la réalisation d’aphérèses de cellules souches hématopoiétiques',
  'Equipement pour mesure de la densité osseuse selon le procédé DXA',
  'Tomographe à résonance magnétique nucléaire',
  'Équipement d’imagerie médicale fonctionnant sur le principe de la tomodensitométrie à rayons X ou sur le principe de la tomosynthèse à rayons X, à l’exception d’un équipement de type tomographe volumique à faisceau conique (CBCT) à emplacement fixe utilisé à des fins de radiodiagnostic dans le domaine de la radiologie dentaire',
  'Équipement de radiologie permettant de pratiquer des artériographies et/ou des angiographies digitalisées et/ou des cathétérismes vasculaires',
  'Équipement de diagnostic utilisant l’émission de radioéléments artificiels : caméra à scintillation, tomographe à émissions, caméra à positrons',
  'Laser à utilisation endovasculaire et les lasers urologiques',
  'Appareils ou équipements d’épuration extra-rénale par hémodialyse',
  'Équipement permettant la réalisation de circulation sanguine extracorporelle',
  'Tout équipement supplémentaire à l’appareil d’EEG et qui est nécessaire pour le monitoring ambulatoire EEG respectivement pour la polysomnographie',
  'Appareil ou équipement nécessaire à l’anesthésie générale',
  'Équipement nécessaire à la robotique chirurgicale de chirurgie assistée par ordinateur',
  'Équipement de mammographie',
].map((name, at) => {
  // The code comes from the position: the first entry is 01, the tenth 10 and the last 21, and the
  // sixth is labelled '06 - Prone-table'. Answers hold the code without the name, so inserting or
  // removing an entry in the middle would make codes already saved point at other equipment. A new
  // entry belongs at the end.
  const value = String(at + 1).padStart(2, '0');
  return { value, label: `${value} - ${name}` };
});
