/** The matricule's namespace in the patient index. */
export const MATRICULE_OID = '1.3.182.4.4';

/** An id in the form of HL7: "ID^^^&OID&ISO". */
export const cxOf = (id: string, oid: string): string => `${id}^^^&${oid}&ISO`;

/** Some answers escape the ampersands twice. The same patient must always have the same text. */
export const normalizeDspId = (id: string | null | undefined): string =>
  (id ?? '').trim().replaceAll('&amp;', '&');

export const patientPartOf = (dspId: string): string => normalizeDspId(dspId).split('^^^')[0]!.trim();
