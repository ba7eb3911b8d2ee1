import { createHash, randomUUID } from 'node:crypto';
import { PDFDocument } from '@cantoo/pdf-lib';
import { type Handler, json, type StandInRequest, type StandInResponse, startStandIn } from '../harness.ts';
import type { directPayments } from './direct-payments.ts';
import type { depositedDocuments } from './documents.ts';
import { type Element, Fault, parse, text } from './dom.ts';

type Cns = ReturnType<typeof directPayments> & ReturnType<typeof depositedDocuments>;
const RELAY_TARGET = 'VUZO_STAND_IN_ECONNECTOR';
const ACTIVATION_CODE = '123456';

/**
 * Starts the eConnector in both forms, its sign-in and its download host. `settings` are the variables that lead
 * there. The published program is a relay to `deployed`, so that both forms share one CNS.
 */
export async function startEconnectorStandIns(cns: Cns, { activated = true } = {}) {
  const signIn = signInService();

  /** The local program's paths, the deployed one's, and what both do. */
  const routes: [string, string, (document: Element, isDeployed: boolean) => object | Promise<object>][] = [
    ['pid/:code/request-simulation', 'v1/pid/:code/request-simulation', simulate],
    ['pid/:code/contest-simulation', 'v1/pid/:code/contest-simulation', cns.contest],
    ['pid/:code/validate-simulation', 'v1/pid/:code/validate-simulation', cns.validate],
    [
      'ra/:code/send-MH',
      'v2/ra/:code/send-MH',
      (root, isDeployed) => deposit(root, isDeployed ? ['DMMHRB'] : []),
    ],
    ['ra/:code/cancel-MH', 'v1/ra/:code/cancel-MH', cns.withdraw],
    [
      'v3/:code/send-document',
      'v2/:code/send-document',
      (root) => deposit(root, ['caisse', 'employeur', 'patient']),
    ],
    ['v3/:code/revoke-document', 'v2/:code/revoke-document', cns.withdraw],
  ];

  function simulate(document: Element) {
    const { Lignes, ...totals } = cns.simulate(document).UTARetour;
    return { utaretour: { ...totals, lignes: { ligneUTARetour: Lignes.LigneUTARetour } } };
  }

  async function deposit(root: Element, copies: string[]) {
    const answer = await cns.deposit(root);
    return answer.statut && copies.length ? { ...answer, signedXml: await originals(root, copies) } : answer;
  }

  async function serve({ url, method, headers, body }: StandInRequest, isDeployed: boolean) {
    const provider = /\/(\d{8})\//.exec(url.pathname)?.[1];
    const path = url.pathname.replace(`/${provider}/`, '/:code/');
    const route = routes.find(
      ([local, saas]) => path === (isDeployed ? `/saas/${saas}` : `/econnector/${local}`),
    );
    if (!route || method !== 'POST') return undefined;
    if (headers['x-cns'] !== 'CNS' || headers['content-type'] !== 'application/xml') return { status: 400 };
    if (isDeployed && signIn.holderOf(headers.authorization) !== provider) return { status: 401 };
    try {
      return json(await route[2](parse(String(body)), isDeployed));
    } catch (error) {
      if (!(error instanceof Fault)) throw error;
      return { ...json({ errorCode: error.code, detail: error.message }), status: 400 };
    }
  }

  const local = await startStandIn((request) => serve(request, false));
  const deployed = await startStandIn((request): ReturnType<Handler> => {
    const { pathname } = request.url;
    if (pathname === '/saas/v1/health') return json({ status: 'ok', activated });
    if (pathname.endsWith('/request')) return json({});
    if (!pathname.endsWith('/verify')) return serve(request, true);
    activated ||= JSON.parse(String(request.body)).code === ACTIVATION_CODE;
    return { status: activated ? 200 : 400 };
  });
  const published = { program: relayProgram, isTampered: false };
  const downloads = await startStandIn(({ url }) => downloadOf(url.pathname, published));
  const login = await startStandIn(signIn.handler);
  return {
    local,
    deployed,
    published,
    login,
    expireTokens: signIn.expire,
    settings: {
      VUZO_ECONNECTOR: local.address,
      VUZO_ECONNECTOR_DOWNLOADS: downloads.address,
      VUZO_ECONNECTOR_SIGN_IN: login.address,
      [RELAY_TARGET]: deployed.address,
    },
    close: () => Promise.all([local, deployed, downloads, login].map((standIn) => standIn.close())),
  };
}

/** OAuth 2 with PKCE, where everybody is the provider that he says he is. Codes and refresh tokens work once. */
function signInService() {
  const grants = new Map<string, { provider: string; challenge?: string; redirect?: string }>();
  const accessTokens = new Map<string, string>();

  const handler: Handler = ({ url, body }) => {
    if (url.pathname === '/authorize') {
      const query = Object.fromEntries(url.searchParams);
      const code = randomUUID();
      grants.set(code, {
        provider: query.login_hint!,
        challenge: query.code_challenge,
        redirect: query.redirect_uri,
      });
      const location = `${query.redirect_uri}?${new URLSearchParams({ code, state: query.state! })}`;
      return { status: 302, headers: { location } };
    }
    const form = Object.fromEntries(new URLSearchParams(String(body)));
    const secret = form.code ?? form.refresh_token ?? '';
    const grant = grants.get(secret);
    grants.delete(secret);
    const challenge =
      form.code_verifier && createHash('sha256').update(form.code_verifier).digest('base64url');
    if (!grant || grant.challenge !== challenge || grant.redirect !== form.redirect_uri)
      return { ...json({ error: 'invalid_grant' }), status: 400 };
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID(), expires_in: 900 };
    accessTokens.set(`Bearer ${tokens.access_token}`, grant.provider);
    grants.set(tokens.refresh_token, { provider: grant.provider });
    return json(tokens);
  };
  return {
    handler,
    holderOf: (authorization = '') => accessTokens.get(authorization),
    expire: () => accessTokens.clear(),
  };
}

/** Publishes the versions 1.0.0 and 1.1.0 on every channel. */
function downloadOf(
  path: string,
  { program, isTampered }: { program: string; isTampered: boolean },
): StandInResponse | undefined {
  const [, version, isDescriptor] = /\/(1\.[01]\.0)(\.json)?$/.exec(path) ?? [];
  if (!version) return undefined;
  const size = Buffer.byteLength(program);
  if (isDescriptor)
    return json({ version, size, sha256: createHash('sha256').update(program).digest('hex') });
  return {
    headers: { 'content-length': String(size) },
    body: isTampered ? program.replace('relay', 'RELAY') : program,
  };
}

/**
 * A script, so it doesn't run on Windows. It ends with the process that started it. An installed one outlives the
 * stand-ins, which have another address at the next start of the demo.
 */
const relayProgram = `#!${process.execPath}
const net = require('node:net');
const port = process.argv[process.argv.indexOf('--port') + 1];
net.createServer((client) => {
  const upstream = net.connect(new URL(process.env.${RELAY_TARGET}).port, '127.0.0.1');
  client.on('error', () => upstream.destroy());
  upstream.on('error', () => client.destroy());
  client.pipe(upstream).pipe(client);
}).listen(port, '127.0.0.1', () => console.log('relay listening on ' + port));
process.stdin.on('end', () => process.exit()).resume();
`;

/** The signed XML, without its signature, with one sample PDF for each copy. */
async function originals(root: Element, copies: string[]): Promise<string> {
  const documents = copies.map(async (copy) => {
    const pdf = await PDFDocument.create();
    const lines = [
      'Original CNS (exemple)',
      text(root, 'typeDocument'),
      copy,
      text(root, 'identifiantExterneDocument'),
    ];
    pdf.addPage().drawText(lines.join('\n').replace(/[^\n -~]/g, '?'), { x: 60, y: 760, size: 18 });
    const content = `<com:attachmentContent>${await pdf.saveAsBase64()}</com:attachmentContent>`;
    return `<document subtype="${copy}"><com:attachment>${content}</com:attachment></document>`;
  });
  return btoa(`<documents xmlns:com="urn:common">${(await Promise.all(documents)).join('')}</documents>`);
}
