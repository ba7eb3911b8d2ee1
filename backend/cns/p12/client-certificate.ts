import { X509Certificate } from 'node:crypto';
import type { DoctorData } from '../../core/database.ts';
import { openPkcs12 } from '../../doctors/doctors.ts';
import { getEconnectorSaasP12Settings } from './p12-store.ts';

/** The authentication certificate and its key as PEM, or null if the doctor has stored none. */
export async function clientCertificate({ db }: DoctorData) {
  const settings = getEconnectorSaasP12Settings(db);
  if (!settings) return null;
  const file = Buffer.from(settings.p12AuthBase64, 'base64');
  const { privateKey, cert } = await openPkcs12(file, settings.p12AuthPassword);
  return { key: privateKey, cert: new X509Certificate(Buffer.from(cert, 'base64')).toString() };
}
