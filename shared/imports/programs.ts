/** The programs from which a practice can move in, by the keys of their imports. */
export const programNames: Readonly<Record<string, string>> = {
  medipro: 'MediPro',
  gecamed: 'Gecamed',
  medicus: 'SIMS Medicus',
  praxis: 'Praxis',
  gestomed: 'Gestomed',
};
