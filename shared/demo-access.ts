/** What the demo's doctors would get from the maker by letter and e-mail. The screens of the demo show it instead. */
export const demoAccess = {
  onlineDoctorId: (doctorCode: string): number => Number(doctorCode),
  activationCode: 'demo',
  signatureCode: '123456',
  /** The key for the language models and the speech service. */
  aiKey: 'demo-0123456789',
  /** The doctors' sign-in at the eHealth agency's website. */
  esante: { username: '1975010112345', password: 'demo' },
  /** Patients who have a shared record, and the PIN of the doctor's card. */
  cardPin: '123456',
  sharedRecords: [
    {
      matricule: '1954092195066',
      surname: 'Exemple',
      name: 'Paul',
      birthDate: '1954-09-21',
      title: 'Monsieur',
    },
    { matricule: '1961030896098', surname: 'Žučić', name: 'Mara', birthDate: '1961-03-08', title: 'Madame' },
  ],
  /** A patient who uses the patient app, under this account. */
  appPatient: { account: 95, surname: 'Exemple', name: 'Lena', birthDate: '1988-04-12' },
};
