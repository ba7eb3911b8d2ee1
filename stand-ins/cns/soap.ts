import { randomBytes, X509Certificate } from 'node:crypto';
import { SignedXml } from 'xml-crypto';
import { type Handler, type StandInRequest, type StandInResponse, startStandIn } from '../harness.ts';
import { serverCertificate } from './certificates.ts';
import { all, children, type Element, Fault, parse, sequence, text, toXml } from './dom.ts';

/** By model id: the answer's element, and what makes its content from the request's document. */
export type Models = Record<string, [answer: string, act: (document: Element) => object]>;

/** "cut" and "empty" come after acting. A fault's code comes instead. */
type Mishap = 'cut' | 'empty' | { fault: string };

const MOST_CLOCK_SKEW_MS = 300_000;
let tls: ReturnType<typeof serverCertificate> | undefined;

/** Starts the eHealth login, and the trust service with the exchange. `settings` are the variables that lead there. */
export async function startSoapStandIns(models: Models) {
  const assertions = new Map<string, string>();
  const tokens = new Map<string, { certificate: string; provider: string }>();
  const mishaps: Mishap[] = [];

  const login = service('/SAML2Server/AuthenticationService', (request) => {
    const { root, certificate } = verify(
      request,
      'BinarySecurityToken Signature Timestamp',
      'Timestamp BinarySecurityToken Body',
    );
    const [created, expires] = ['Created', 'Expires'].map((name) => Date.parse(text(root, name)));
    if (!(Math.abs(created! - Date.now()) < MOST_CLOCK_SKEW_MS && expires! > Date.now()))
      throw new Fault('MessageExpired');
    sequence(all(root, 'AuthnRequest')[0], 'Issuer Extensions Subject RequestedAuthnContext');
    const healthId = text(root, 'AttributeValue');
    if (!/^\d+$/.test(healthId)) return { status: 403 };
    const id = `_${randomBytes(16).toString('hex')}`;
    assertions.set(id, certificate);
    return envelope(`<samlp:Response xmlns:samlp="urn:oasis:names:tc:SAML:2.0:protocol"
      xmlns:saml="urn:oasis:names:tc:SAML:2.0:assertion"><saml:Assertion ID="${id}" Version="2.0">
      <saml:Subject><saml:NameID>${healthId}</saml:NameID></saml:Subject></saml:Assertion></samlp:Response>`);
  });

  const trust = service('/ws/soap/trust', (request) => {
    const { root, certificate } = verify(
      request,
      'BinarySecurityToken Signature Assertion',
      'Assertion Body',
    );
    if (assertions.get(all(root, 'Assertion')[0]!.getAttribute('ID')!) !== certificate)
      throw new Fault('FailedAuthentication');
    sequence(all(root, 'RequestSecurityToken')[0], 'RequestType TokenType AppliesTo Claims');
    const token = randomBytes(32).toString('base64');
    tokens.set(token, { certificate, provider: text(root, 'Value') });
    return envelope(`<wsse:BinarySecurityToken ValueType="${text(root, 'TokenType')}"
      xmlns:wsse="${all(root, 'Security')[0]!.namespaceURI}">${token}</wsse:BinarySecurityToken>`);
  });

  const exchange = service('/ws/soap/espinst/syncexchange', (request) => {
    const { root, certificate } = verify(
      request,
      'BinarySecurityToken Signature BinarySecurityToken',
      'Body',
    );
    const holder = tokens.get(all(root, 'BinarySecurityToken')[1]!.textContent!);
    if (holder?.certificate !== certificate) throw new Fault('InvalidSecurityToken');
    const biller = text(root, 'identifiantFacturier');
    if (biller && biller !== holder.provider) throw new Fault('PROVIDER_REFUSED');
    const info = all(root, 'RequestInfo')[0];
    const model = models[info?.getAttribute('modelId') ?? ''];
    if (!info || !model) throw new Fault('XML_XSD_VALIDATION', 'unknown model');
    const mishap = mishaps.shift();
    if (typeof mishap === 'object') throw new Fault(mishap.fault);
    const [name, act] = model;
    const prefix = name.split(':')[0]!;
    const answer = toXml(act(children(info)[0]!), prefix);
    if (mishap) return { cut: mishap === 'cut' };
    return envelope(`<!-- Correlation-ID: Id-${randomBytes(12).toString('hex')} -->
      <mySecu:ResponseInfo xmlns:mySecu="${info.namespaceURI}">
      <${name} xmlns:${prefix}="urn:stand-in:answer">${answer}</${name}></mySecu:ResponseInfo>`);
  });

  tls ??= serverCertificate();
  // The demo doctor's certificate is self-signed, so any is let in. `verify` ties it to the signature.
  const options = { key: tls.key, cert: tls.cert, requestCert: true, rejectUnauthorized: false };
  const ehealth = await startStandIn(login, options);
  const mySecu = await startStandIn((request) => trust(request) ?? exchange(request), options);
  return {
    ehealth,
    mySecu,
    settings: {
      VUZO_EHEALTH: ehealth.address,
      VUZO_EHEALTH_CA: tls.ca,
      VUZO_MYSECU: mySecu.address,
      VUZO_MYSECU_CA: tls.ca,
    },
    /** Spoils the next business exchange. */
    next: (mishap: Mishap) => void mishaps.push(mishap),
    close: () => Promise.all([ehealth.close(), mySecu.close()]),
  };
}

function service(path: string, answer: (request: StandInRequest) => StandInResponse): Handler {
  return (request) => {
    if (request.url.pathname !== path) return undefined;
    if (!request.clientCertificate) return { status: 403 };
    try {
      return answer(request);
    } catch (error) {
      if (!(error instanceof Fault)) throw error;
      const fault = `<soap:Fault><faultcode>soap:Client</faultcode><faultstring>${toXml(error.message, '')}</faultstring>
        <detail><code>${error.code}</code></detail></soap:Fault>`;
      return { ...envelope(fault), status: 500 };
    }
  };
}

const envelope = (body: string): StandInResponse => ({
  headers: { 'content-type': 'text/xml;charset=UTF-8' },
  body: `<soap:Envelope xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/"><soap:Body>${body}</soap:Body></soap:Envelope>`,
});

/** Checks the security header's order, and that the TLS client's certificate signed exactly these parts. */
function verify({ body, clientCertificate }: StandInRequest, header: string, signedParts: string) {
  const xml = body.toString();
  const root = parse(xml);
  const [token, signature] = children(sequence(all(root, 'Security')[0], header));
  const certificate = token!.textContent!;
  if (certificate !== clientCertificate) throw new Fault('FailedAuthentication');
  const expected = signedParts.split(' ').map((name) => {
    const part = all(root, name)[0];
    return `#${part?.getAttribute('wsu:Id') || part?.getAttribute('ID')}`;
  });
  const checker = new SignedXml({
    publicCert: new X509Certificate(Buffer.from(certificate, 'base64')).toString(),
  });
  try {
    checker.loadSignature(signature as never);
    const isValid = checker.checkSignature(xml);
    if (isValid && `${checker.getReferences().map(({ uri }) => uri)}` === `${expected}`)
      return { root, certificate };
  } catch (error) {
    throw new Fault('FailedCheck', (error as Error).message);
  }
  throw new Fault('FailedCheck');
}
