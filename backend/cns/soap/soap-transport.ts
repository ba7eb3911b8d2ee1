/*
 * Sends one business document to the CNS over SOAP with the doctor's own key and certificate. Each
 * send runs in three steps: a login at eHealth yields an assertion, the trust service turns it
 * into a token, and the token goes out with the signed document. All three requests pass through
 * `post`, which logs them and turns failures into errors that name their stage. The answer is
 * finally read into the plain object that the eConnector would give.
 */
import { createPrivateKey, sign, X509Certificate } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { CnsStage } from '#shared/cns/failure.ts';
import { asObject } from '#shared/json.ts';
import { childrenOf, findElement, parseXml, toData } from '#shared/xml/read.ts';
import { verbatim, type Xml } from '#shared/xml/write.ts';
import type { IfLost } from '../../core/calls/if-lost.ts';
import type { DoctorData } from '../../core/database.ts';
import { readResource, resourcesFolder } from '../../core/files/resources.ts';
import { refuse } from '../../core/refusal.ts';
import { type DoctorKeys, getDoctorKeysAndCert, getDoctorRow } from '../../doctors/doctors.ts';
import { getNetworkTime } from '../../network/network-time.ts';
import { callService } from '../../network/services.ts';
import { type Signer, signedEnvelope } from '../../network/soap/signature.ts';
import { type ExchangeRow, exchanges, ifExchangeLost, type Transport } from '../exchange/exchange.ts';
import { writeExchangeLog } from '../exchange/exchange-log.ts';
import { ExchangeError, networkFailure } from '../exchange/failure.ts';
import { addressOf, businessRequest, loginRequest, paths, tokenRequest } from './envelopes.ts';

type Stage = Exclude<CnsStage, 'certificate'>;

const SIGN_IN_TIMEOUT_MS = 30_000;
const headers = {
  'Content-Type': 'text/xml;charset=UTF-8',
  SOAPAction: 'http://www.oasis-open.org/committees/security',
};

/** The doctor's own SOAP client. Each exchange signs in anew with his key, and no token outlives it. */
export function soapTransport({ db, doctor }: DoctorData, generation: 'v1' | 'v2'): Transport {
  // Missing keys, a missing health id or a missing authority refuse here, when the transport is
  // made, so nothing has been sent or reserved yet.
  const keys = getDoctorKeysAndCert(db) ?? refuse('cns_key_missing');
  const healthId = getDoctorRow(db)?.health_id || refuse('cns_health_id_missing');
  const signer = keySigner(keys);
  // The stored certificate is bare base64; `toString` gives the PEM that the TLS identity needs.
  const certificate = new X509Certificate(Buffer.from(keys.cert, 'base64'));
  const identity = { key: keys.privateKey, cert: certificate.toString() };
  const authorities = { ehealth: process.env.VUZO_EHEALTH_CA || undefined, mySecu: mySecuAuthority() };

  async function post(
    stage: Stage,
    body: string,
    options: { timeoutMs: number; ifLost: IfLost },
  ): Promise<string> {
    // The trust service and the exchange share one host, so the stages 'mysecu' and 'cns' both use
    // the service `mySecu` and its authority.
    const service = stage === 'esante' ? 'ehealth' : 'mySecu';
    const url = addressOf(service, paths[stage]);
    const log = [
      `Timestamp (Request Sent): ${(await getNetworkTime()).timestamp}`,
      `URL: ${url}`,
      `Headers: ${JSON.stringify(headers, null, 2)}`,
      `Request Body: ${body}`,
    ];
    try {
      const tls = { ...identity, ca: authorities[service] };
      const response = await callService(service, { path: url, headers, body, tls, ...options });
      const text = response.body.toString();
      log.push(
        `Timestamp (Response Received): ${(await getNetworkTime()).timestamp}`,
        `Response Headers: ${JSON.stringify(response.headers, null, 2)}`,
        `Response Body: ${text}`,
      );
      if (response.ok) return text;
      const correlationId = response.headers['x-correlationid']?.toString();
      const marks = { stage, httpStatus: response.status, body: text, correlationId };
      // Thrown inside the try, so this error passes through `networkFailure` as well, like one
      // from the connection.
      throw new ExchangeError('SOAP request failed', marks);
    } catch (error) {
      throw networkFailure(error, stage);
    } finally {
      // Turns the address into a name for the log: the path /ws/soap/trust ends up as
      // ws_soap_trust, after the scheme and the host without their punctuation. Each service path
      // thus gets a log name of its own.
      const place = url.split('/').filter(Boolean).join('_').replace(/\W/g, '');
      // Runs after failures too; the log then holds the request and whatever part of the response
      // had arrived.
      writeExchangeLog(`soap-zuv-${doctor}-${place}`, `\n${log.join('\n')}\n`);
    }
  }

  async function signIn(): Promise<Xml> {
    const time = await getNetworkTime();
    const expiry = new Date(certificate.validTo);
    // Compared with the network time, before any request leaves, so an expired certificate costs
    // no login.
    if (expiry <= time.currentTime) {
      throw new ExchangeError(`Doctor certificate expired on ${expiry.toISOString()}`, {
        stage: 'certificate',
      });
    }
    // Both sign-in requests count as reads if they get lost. The business document takes its value
    // from the exchange's row and its reservation instead.
    const options = { timeoutMs: SIGN_IN_TIMEOUT_MS, ifLost: 'read' } as const;
    const login = await post('esante', await signedEnvelope(signer, loginRequest(healthId, time)), options);
    const assertion = cutOut(login, 'saml:Assertion', '!assertion', 'esante');
    const issued = await post(
      'mysecu',
      await signedEnvelope(signer, tokenRequest(assertion, doctor)),
      options,
    );
    return cutOut(issued, 'wsse:BinarySecurityToken', '!binarySecurityToken', 'mysecu');
  }

  return {
    async send(name, document, reservation) {
      const row: ExchangeRow = exchanges[name];
      const { models, timeoutMs } = row;
      // Exchanges without models can't be sent over SOAP, and asking for one is a programming
      // error, not a refusal.
      if (!models) throw new Error(`only the eConnector offers "${name}"`);
      // `signIn` finishes before the envelope is signed, so a failed sign-in leaves no stored
      // reservation behind.
      const envelope = await signedEnvelope(
        signer,
        businessRequest(await signIn(), models[generation], document),
      );
      // Stored after the sign-in and directly before the post: from here on the CNS may have
      // received the document, and a crash must leave a trace of that. Storing it later could let
      // the same document go out twice.
      reservation?.store();
      return readAnswer(await post('cns', envelope, { timeoutMs, ifLost: ifExchangeLost(row, reservation) }));
    },
  };
}

function keySigner({ privateKey, cert }: DoctorKeys): Signer {
  // The key is parsed once and serves all three signatures of a send.
  const key = createPrivateKey(privateKey);
  return { certificate: cert, sign: (data) => promisify(sign)('sha256', data, key) };
}

/** The only authority that the trust service and the exchange may be signed by. */
function mySecuAuthority(): string {
  // The variable wins over the bundled file, and without either the transport refuses instead of
  // connecting with no authority set.
  if (process.env.VUZO_MYSECU_CA) return process.env.VUZO_MYSECU_CA;
  if (existsSync(join(resourcesFolder, 'ca.pem'))) return readResource('ca.pem');
  return refuse('service_not_set_up', { service: 'mySecu' });
}

/** Takes an element as text: writing it anew could break its issuer's signature. */
function cutOut(answer: string, name: string, message: string, stage: Stage): Xml {
  // The character after the name must be a space or the closing bracket, so a longer name with the
  // same beginning doesn't match. The `s` flag lets the match run over line breaks, and it ends at
  // the first closing tag.
  const [found] = new RegExp(`<${name}[\\s>].*?</${name}>`, 's').exec(answer) ?? [];
  if (!found) throw new ExchangeError(message, { stage, httpStatus: 200, body: answer });
  return verbatim(found);
}

/** Returns the answer's document in the shape of the eConnector's JSON. */
function readAnswer(body: string): unknown {
  try {
    const response = findElement(parseXml(body), 'ResponseInfo');
    const [document] = response ? childrenOf(response) : [];
    if (!document) throw new Error('The answer holds no document');
    // Searched in the raw text rather than in the parsed document, because the id stands outside
    // the document's own fields.
    const correlationID = /Correlation-ID:\s+(Id-[0-9a-f]+)/.exec(body)?.[1];
    const data = asObject(toData(document));
    // An empty answer stays an empty object, so the id alone never makes it look like one with
    // content.
    return correlationID && Object.keys(data).length ? { ...data, correlationID } : data;
  } catch (error) {
    // `post` returns only for a successful status, so the request did arrive; `unreadable` marks
    // that just the answer couldn't be understood.
    throw new ExchangeError((error as Error).message, {
      stage: 'cns',
      httpStatus: 200,
      body,
      unreadable: true,
    });
  }
}
