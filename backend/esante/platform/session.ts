/*
 * Signs the doctor in with his card and hands the resulting assertions to the requests that need
 * them. `withDoctor` runs a request with the doctor's own assertion, while `withDsp` first trades
 * that one for an assertion on a single patient's record. Both start at `getDspSession`, which
 * keeps one session at a time and signs in again when it has run out, has failed or was opened
 * with another doctor, health id or PIN. The session holds promises rather than finished
 * assertions, so requests that start together share one sign-in.
 */
import { normalizeDspId, patientPartOf } from '#shared/esante/dsp-id.ts';
import { element, type Xml } from '#shared/xml/write.ts';
import { Refusal } from '../../core/refusal.ts';
import { getNetworkTime } from '../../network/network-time.ts';
import { serviceAddress } from '../../network/services.ts';
import { freshId, signedEnvelope } from '../../network/soap/signature.ts';
import type { Author } from '../author.ts';
import { cardSigner } from '../card/card.ts';
import { extractSamlAssertion } from './assertion.ts';
import { exchange, post, refuseAnswer, securityNamespaces, soapEnvelope } from './exchange.ts';
import { type Access, type DspSession, keepSession, keptSession } from './kept-session.ts';
import { buildAccessRightsRequest } from './patients.ts';

const SIGN_IN = '/dsp-habilitation/X509-SHA256UserSAMLService';
const PATIENT_ASSERTION = '/dsp-habilitation/AssertionSAMLService';
const SOAP = 'http://schemas.xmlsoap.org/soap/envelope/';
const SAML = 'urn:oasis:names:tc:SAML:2.0';
/** Well under the time for which the platform accepts an assertion. */
const ASSERTION_MS = 5 * 60_000;

/**
 * Has no `await` between reading the kept session and keeping the new one. Two requests in the
 * same moment therefore can't both start a sign-in: the second finds the promise of the first.
 */
function getDspSession({ doctor, author, pin }: Access): DspSession {
  const kept = keptSession();
  const isSame = kept?.doctor === doctor && kept.healthId === author.ehealthId && kept.pin === pin;
  if (kept && isSame && kept.expiresAt > Date.now()) return kept;
  // The lifetime counts from the start of the sign-in, not from its end. If card and platform take
  // 20 seconds, 4 minutes 40 seconds of use remain.
  const session: DspSession = {
    doctor,
    healthId: author.ehealthId,
    pin,
    expiresAt: Date.now() + ASSERTION_MS,
    user: signIn(author, pin),
    patients: new Map(),
  };
  keepSession(session);
  // A failed sign-in must not stay, or every call of the next five minutes would get the same
  // rejection. The comparison spares a newer session that has taken its place meanwhile. Callers
  // still see the error, since they await `user` themselves.
  session.user.catch(() => {
    if (keptSession() === session) keepSession(null);
  });
  return session;
}

/** Runs a request that needs to know which doctor asks. */
export const withDoctor = async <Answer>(
  access: Access,
  run: (assertion: Xml) => Promise<Answer>,
): Promise<Answer> => run(await getDspSession(access).user);

/** Runs a request on one patient's record, with the assertion that lets this doctor act on it. */
export async function withDsp<Answer>(
  access: Access,
  patient: { dspId: string; presencePassword?: string },
  run: (assertion: Xml) => Promise<Answer>,
): Promise<Answer> {
  const session = getDspSession(access);
  const user = await session.user;
  // The key is made of the normalized id and the trimmed password, so " abc " and "abc" share one
  // assertion. A missing password counts as an empty one.
  const dspId = normalizeDspId(patient.dspId);
  const password = patient.presencePassword?.trim() ?? '';
  // A new password may open more than the former one.
  const key = `${dspId} ${password}`;
  const kept = session.patients.get(key);
  if (kept && kept.expiresAt > Date.now()) return run(await kept.assertion);
  const assertion = patientAssertion(user, dspId, password);
  // Stored before it is awaited, so that a second request on the same record waits for this
  // assertion instead of asking for another.
  session.patients.set(key, { assertion, expiresAt: Date.now() + ASSERTION_MS });
  // Only successes stay in the map: after a failure the next call asks the platform again, while
  // this one gets the error from the `await` below.
  assertion.catch(() => session.patients.delete(key));
  return run(await assertion);
}

/**
 * The signer comes first: if the card gives none, nothing is built or posted.
 */
async function signIn(author: Author, pin: string): Promise<Xml> {
  const signer = await cardSigner(author, pin);
  const envelope = await signedEnvelope(signer, await authRequest(author));
  const headers = { 'Content-Type': 'text/xml; charset=utf-8', SOAPAction: '' };
  const response = await post(SIGN_IN, { headers, body: envelope, ifLost: 'read' });
  const answer = response.body.toString();
  // A refusal may come as a fault, with its status message inside.
  if (!response.ok && !answer.includes('StatusMessage'))
    return refuseAnswer('DSP authentication failed', response.status);
  return extractSamlAssertion(answer, 'DSP authentication failed (no SAML assertion)');
}

/** Asks the platform for its assertion that the card's holder is this doctor. */
async function authRequest({
  ehealthId,
  applicationOid,
}: Author): Promise<Parameters<typeof signedEnvelope>[1]> {
  // All times in the request come from the network's clock, so a wrong clock on this computer
  // doesn't shift the validity. The header's `Created` and the request's `IssueInstant` are the
  // same timestamp.
  const { currentTime, timestamp } = await getNetworkTime();
  const expires = new Date(currentTime.getTime() + ASSERTION_MS).toISOString();
  const validity = element(
    'wsu:Timestamp',
    [element('wsu:Created', timestamp), element('wsu:Expires', expires)],
    { 'wsu:Id': freshId('TS') },
  );
  // Both paths begin with a slash, so one at the end of the address would be doubled.
  const base = serviceAddress('dsp').replace(/\/$/, '');
  const extensions = {
    'assertion-spec-version': '1.0',
    'emr-id': applicationOid,
    'emr-name': 'zIvori-Zarazizur',
    'emr-version': '1.0',
  };
  const request = [
    ...Object.entries(extensions).map(([name, value]) =>
      element(
        'saml2p:Extensions',
        element('saml2:Attribute', element('saml2:AttributeValue', value), { Name: name }),
      ),
    ),
    element('saml2:Subject', element('saml2:NameID', ehealthId, { NameQualifier: '3' })),
  ];
  return {
    namespaces: {
      'xmlns:soapenv': SOAP,
      'xmlns:ds': 'http://www.w3.org/2000/09/xmldsig#',
      'xmlns:xe': 'http://www.w3.org/2001/04/xmlenc#',
    },
    attributes: {
      security: { ...securityNamespaces, 'soapenv:mustUnderstand': '1' },
      body: { 'xmlns:wsu': securityNamespaces['xmlns:wsu'] },
    },
    security: (certificate, signature) => [validity, certificate, signature],
    body: element('saml2p:AuthnRequest', request, {
      'xmlns:saml2p': `${SAML}:protocol`,
      'xmlns:saml2': `${SAML}:assertion`,
      AssertionConsumerServiceURL: base + PATIENT_ASSERTION,
      Destination: base + SIGN_IN,
      ID: freshId('Request'),
      IssueInstant: timestamp,
      ProtocolBinding: `${SAML}:bindings:SOAP`,
      Version: '2.0',
    }),
    references: { Timestamp: '', BinarySecurityToken: '', Body: '' },
    prefixes: '',
  };
}

/**
 * Asks for the rights first, so that a plain refusal ends here with its own reason, and only then
 * requests the assertion for the patient.
 */
async function patientAssertion(user: Xml, dspId: string, presencePassword: string): Promise<Xml> {
  try {
    await exchange('checkAccessRights', user, buildAccessRightsRequest(dspId));
  } catch (error) {
    // The patient's own password may open what the doctor's rights don't, and an unreachable check decides nothing.
    if (!(error instanceof Refusal)) throw error;
    // With a password, a refusal with status 403 goes on to the request below; without one it is
    // thrown. A refusal that carries no status becomes NaN here and matches neither number.
    const isAllowed = presencePassword && [401, 403].includes(Number(error.detail.status));
    if (!isAllowed && !error.code.startsWith('service_')) throw error;
  }
  const attribute = (name: string, value: string) =>
    element('saml2:Attribute', element('saml2:AttributeValue', value), { Name: name });
  const request = element(
    'saml2p:AuthnRequest',
    element('saml2p:Extensions', [
      attribute('patient-id', patientPartOf(dspId)),
      presencePassword && attribute('presence-password', presencePassword),
    ]),
    {
      'xmlns:saml2p': `${SAML}:protocol`,
      'xmlns:saml2': `${SAML}:assertion`,
      ID: freshId('Request'),
      IssueInstant: (await getNetworkTime()).timestamp,
      Version: '2.0',
    },
  );
  const headers = { 'Content-Type': 'text/xml; charset=utf-8', SOAPAction: '' };
  const body = soapEnvelope(SOAP, user, request);
  const response = await post(PATIENT_ASSERTION, { headers, body, ifLost: 'read' });
  // Stricter than the sign-in: any status but 200 is refused, even if the answer holds a status
  // message.
  if (response.status !== 200) return refuseAnswer('DSP SAML assertion request failed', response.status);
  return extractSamlAssertion(response.body.toString(), 'DSP SAML assertion not found in response');
}
