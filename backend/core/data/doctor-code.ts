/** A doctor's identity in the installation: the digits of the CNS provider code. */
export type DoctorCode = string & { readonly isDoctorCode: true };

const DIGITS = /^\d{1,32}$/;

export const DoctorCode = {
  from(text: string): DoctorCode {
    const code = DoctorCode.parse(text);
    if (!code) throw new Error('Invalid doctor code');
    return code;
  },
  parse(value: unknown): DoctorCode | null {
    const text = typeof value === 'number' ? String(value) : typeof value === 'string' ? value.trim() : '';
    return DIGITS.test(text) ? (text as DoctorCode) : null;
  },
};
