/** The school care plans in menu order. The menus need these names at start-up; the fields load with the form. */
export const paiTitles = {
  general: 'PAI – Général',
  allergies: 'PAI – Allergies',
  'allergies-alimentaires': 'PAI – Allergies alimentaires',
  hymenopteres: 'PAI – Allergie aux hyménoptères',
  asthme: 'PAI – Asthme',
  cardiopathie: 'PAI – Cardiopathie',
  diabete: 'PAI – Diabète',
  epilepsie: 'PAI – Épilepsie',
  hemophilie: 'PAI – Hémophilie',
  majorite: 'PAI – Majorité de l’élève',
  arret: 'PAI – Arrêt',
};

export type PaiType = keyof typeof paiTitles;

export const isPaiType = (type: string): type is PaiType => Object.hasOwn(paiTitles, type);
