/** The programs from which records come, by the keys of their imports. */
export const programNames: Readonly<Record<string, string>> = {
  medipro: 'MediPro',
  gecamed: 'Gecamed',
  medicus: 'SIMS Medicus',
  praxis: 'Praxis',
  gestomed: 'Gestomed',
  dbswin: 'DS-Win',
};
