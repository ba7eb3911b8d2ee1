/*
 * Builds the three SOAP envelopes of one exchange, as data that `signedEnvelope` later signs and
 * writes out. The login request gets an assertion from eHealth, the token request carries that
 * assertion to the trust service, and the business request carries the resulting token with the
 * document. Each envelope names its namespaces, its security header, its body and the parts to be
 * signed. The service addresses and some namespaces are read from the environment at each call.
 */
import { element, type Xml } from '#shared/xml/write.ts';
import type { NetworkTime } from '../../network/network-time.ts';
import { serviceAddress } from '../../network/services.ts';
import { type Envelope, freshId, WSS } from '../../network/soap/signature.ts';

/**
 * The keys are the stages of `soapTransport`, which looks up its path here by stage.
 */
export const paths = {
  esante: '/SAML2Server/AuthenticationService',
  mysecu: '/ws/soap/trust',
  cns: '/ws/soap/espinst/syncexchange',
};

const SAML = 'urn:oasis:names:tc:SAML:2.0';
const TRUST = 'http://docs.oasis-open.org/ws-sx/ws-trust/200512';
const AUTHORIZATION = 'http://docs.oasis-open.org/wsfed/authorization/200612';
/**
 * 16 minutes and 40 seconds.
 */
const LOGIN_VALIDITY_MS = 1_000_000;

/** The default base is a sample. */
const mySecuNamespace = (path: string) =>
  (process.env.VUZO_MYSECU_NAMESPACE || 'http://mysecu.example') + path;
/**
 * An empty variable counts as unset, here as in `mySecuNamespace`.
 */
const tokenType = () => process.env.VUZO_MYSECU_TOKEN_TYPE || mySecuNamespace('/trust/token/bst');

/**
 * Drops one slash at the end of the service's address, because the paths begin with one and would
 * otherwise give a double slash.
 */
export const addressOf = (service: 'ehealth' | 'mySecu', path = ''): string =>
  serviceAddress(service).replace(/\/$/, '') + path;

/**
 * Some URIs are bound to two prefixes, such as `saml2` and `saml`. The lists under `references`
 * and `prefixes` name prefixes, so one that is used there has to be declared here.
 */
const namespaces = () => ({
  'xmlns:soapenv': 'http://schemas.xmlsoap.org/soap/envelope/',
  'xmlns:wsse': `${WSS}-wssecurity-secext-1.0.xsd`,
  'xmlns:wsu': `${WSS}-wssecurity-utility-1.0.xsd`,
  'xmlns:saml2p': `${SAML}:protocol`,
  'xmlns:samlp': `${SAML}:protocol`,
  'xmlns:saml2': `${SAML}:assertion`,
  'xmlns:saml': `${SAML}:assertion`,
  'xmlns:ecp': `${SAML}:profiles:SSO:ecp`,
  'xmlns:ns': TRUST,
  'xmlns:wsp': 'http://schemas.xmlsoap.org/ws/2004/09/policy',
  'xmlns:wsa': 'http://www.w3.org/2005/08/addressing',
  'xmlns:auth': AUTHORIZATION,
  'xmlns:sync': mySecuNamespace('/generic/sync'),
});

/** Asks the eHealth platform for an assertion that the certificate's holder is this doctor. */
export function loginRequest(healthId: string, { currentTime, timestamp }: NetworkTime): Envelope {
  // Counted from the network time, like `timestamp`, so a wrong clock on the computer doesn't
  // shift the two ends of the validity against each other.
  const expires = new Date(currentTime.getTime() + LOGIN_VALIDITY_MS).toISOString();
  const validity = element(
    'wsu:Timestamp',
    [element('wsu:Created', timestamp), element('wsu:Expires', expires)],
    {
      'wsu:Id': freshId('TS'),
    },
  );
  const doctor = element('saml2:Attribute', element('saml2:AttributeValue', healthId), {
    Name: 'psEHealthID',
    NameFormat: `${SAML}:attrname-format:unspecified`,
  });
  const request = [
    element('saml2:Issuer', addressOf('mySecu')),
    element('saml2p:Extensions', doctor),
    element('saml2:Subject', element('saml2:SubjectConfirmation', null, { Method: `${SAML}:cm:bearer` })),
    element(
      'saml2p:RequestedAuthnContext',
      element('saml2:AuthnContextClassRef', `${SAML}:ac:classes:X509`),
      {
        Comparison: 'minimum',
      },
    ),
  ];
  return {
    namespaces: namespaces(),
    // The caller supplies the certificate and the signature once they exist; the timestamp joins
    // them in the header because it is signed too, as `references` shows.
    security: (certificate, signature) => [certificate, signature, validity],
    body: element('saml2p:AuthnRequest', request, {
      AssertionConsumerServiceURL: addressOf('mySecu'),
      Destination: addressOf('ehealth', '/auth/realms/organization/ideosso/protocol/saml'),
      ID: freshId('Request'),
      IssueInstant: timestamp,
      ProtocolBinding: `${SAML}:bindings:SOAP`,
      Version: '2.0',
    }),
    references: { Timestamp: 'wsse saml2 soapenv', BinarySecurityToken: '', Body: 'saml2' },
    prefixes: 'saml2 soapenv',
  };
}

/** Exchanges the assertion for the trust service's token. */
export function tokenRequest(assertion: Xml, providerCode: string): Envelope {
  const claim = element('auth:ClaimType', element('auth:Value', providerCode), {
    Uri: mySecuNamespace('/trust/prodo/espaceid'),
  });
  // The token is requested for the address of the exchange, the same one to which `soapTransport`
  // then posts the business document.
  const exchange = element('wsa:Address', addressOf('mySecu', paths.cns));
  return {
    namespaces: namespaces(),
    // The assertion comes in as verbatim text from the login answer and must stay so, since its
    // issuer signed it.
    security: (certificate, signature) => [certificate, signature, assertion],
    body: element('ns:RequestSecurityToken', [
      element('ns:RequestType', `${TRUST}/Issue`),
      element('ns:TokenType', tokenType()),
      element('wsp:AppliesTo', element('wsa:EndpointReference', exchange)),
      element('ns:Claims', claim, { Dialect: `${AUTHORIZATION}/authclaims` }),
    ]),
    references: { Assertion: 'wsse wsu auth ns soapenv wsa wsp', Body: 'auth ns wsa wsp' },
    prefixes: 'auth ns soapenv wsa wsp',
  };
}

/** Carries one business document to the CNS. */
export const businessRequest = (token: Xml, modelId: string, document: Xml): Envelope => ({
  namespaces: namespaces(),
  // The token travels in the header, but only the body is listed for signing.
  security: (certificate, signature) => [certificate, signature, token],
  body: element('sync:RequestInfo', document, { modelId }),
  references: { Body: 'sync' },
  prefixes: 'soapenv sync',
});
