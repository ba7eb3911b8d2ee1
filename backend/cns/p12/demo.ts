import { randomUUID } from 'node:crypto';
import type { DoctorData } from '../../core/database.ts';
import { getDoctorKeysAndCert } from '../../doctors/doctors.ts';
import { saveEconnectorSaasP12Settings } from './p12-store.ts';

/** Packs a demo doctor's own generated key as both of his eConnector certificates, so that no key is shipped. */
export async function installDemoDoctorCertificate(owner: DoctorData): Promise<void> {
  const keys = getDoctorKeysAndCert(owner.db);
  if (!keys) return;
  const { asn1, pki, pkcs12 } = (await import('node-forge')).default;
  const password = randomUUID();
  const certificate = pki.certificateFromAsn1(asn1.fromDer(atob(keys.cert)));
  const bundle = pkcs12.toPkcs12Asn1(pki.privateKeyFromPem(keys.privateKey), certificate, password, {
    algorithm: 'aes256',
  });
  const file = btoa(asn1.toDer(bundle).getBytes());
  await saveEconnectorSaasP12Settings(owner, {
    p12AuthBase64: file,
    p12AuthPassword: password,
    p12SignBase64: file,
    p12SignPassword: password,
  });
}
