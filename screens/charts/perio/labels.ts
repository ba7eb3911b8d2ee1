import type { TFunction } from 'i18next';

/** The words that the grid, the indices, the history and the printed chart share. */
export const perioLabels = (t: TFunction) => ({
  title: t('perioChart.title', 'Charting parodontal'),
  upperBuccal: t('perioChart.band.upperBuccal', 'Maxillaire, vestibulaire'),
  upperOral: t('perioChart.band.upperOral', 'Maxillaire, palatin'),
  lowerOral: t('perioChart.band.lowerOral', 'Mandibule, lingual'),
  lowerBuccal: t('perioChart.band.lowerBuccal', 'Mandibule, vestibulaire'),
  gm: t('perioChart.gingivalMargin', 'Marge gingivale'),
  ppd: t('perioChart.probingDepth', 'Profondeur de sondage'),
  cal: t('perioChart.attachmentLevel', 'Niveau d’attache'),
  bop: t('perioChart.indices.bop', 'Saignement'),
  plaque: t('perioChart.indices.plaque', 'Plaque'),
  sup: t('perioChart.indices.sup', 'Suppuration'),
  mobility: t('perioChart.mobility', 'Mobilité'),
  furcation: t('perioChart.furcation', 'Furcation'),
  teeth: t('perioChart.print.teeth', 'Dents'),
  implants: t('perioChart.indices.implants', 'Implants'),
  lostToPerio: t('perioChart.indices.lostToPerio', 'Perdues par parodontite'),
});
