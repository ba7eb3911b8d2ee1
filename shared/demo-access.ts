/** What the demo's doctors would get from the maker by letter and e-mail. The screens of the demo show it instead. */
export const demoAccess = {
  onlineDoctorId: (doctorCode: string): number => Number(doctorCode),
  activationCode: 'demo',
  signatureCode: '123456',
};
