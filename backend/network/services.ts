import http, { type IncomingHttpHeaders } from 'node:http';
import https from 'node:https';
import type { IfLost } from '../core/calls/if-lost.ts';
import { Refusal, refuse } from '../core/refusal.ts';

/** The outside services, each with the environment variable that holds its address. */
const addressSettings = {
  /** The maker's published files: the directory of doctors and the CNS indexes. */
  fileHost: 'VUZO_FILE_HOST',
  makerSite: 'VUZO_MAKER_SITE',
  /** Witnesses signatures, and holds the online agenda. Several addresses are separated by commas. */
  onlineBackend: 'VUZO_ONLINE_BACKEND',
  /** Pushes a doctor's live events, as ws:// or wss://. It may have several addresses, too. */
  onlineRelay: 'VUZO_ONLINE_RELAY',
  /** Holds the sealed files of patients. */
  onlineStorage: 'VUZO_ONLINE_STORAGE',
  remoteBackup: 'VUZO_BACKUP_SERVICE',
  errorService: 'VUZO_ERROR_SERVICE',
  /** Takes the place of the error service in end-to-end tests. */
  testReports: 'E2E_REPORTS_URL',
  /** The prescription check, and the pages that describe a virtual product by its id. Both end in a slash. */
  vidal: 'VUZO_VIDAL',
  vidalMonographs: 'VUZO_VIDAL_MONOGRAPHS',
  officialDistances: 'VUZO_DISTANCES',
  /** The doctors' messaging service: its website, to which files are uploaded too, its interface and its WebSocket. */
  messaging: 'VUZO_MESSAGING',
  messagingApi: 'VUZO_MESSAGING_API',
  messagingSocket: 'VUZO_MESSAGING_SOCKET',
  /** Finds an address on the map: a Nominatim search interface, with the map's raster tiles as "Z/X/Y.png". */
  geocoder: 'VUZO_GEOCODER',
  mapTiles: 'VUZO_MAP_TILES',
  esanteDirectory: 'VUZO_ESANTE_DIRECTORY',
  /** The website of the eHealth agency, with its portals. */
  esanteSite: 'VUZO_ESANTE_SITE',
  /** The eHealth platform's SAML login. */
  ehealth: 'VUZO_EHEALTH',
  /** The national shared record: its sign-in, its index of patients, and its documents. */
  dsp: 'VUZO_DSP',
  /** Has the download page of the card's software. */
  luxtrust: 'VUZO_LUXTRUST',
  /** The trust service and the exchange of the CNS. */
  mySecu: 'VUZO_MYSECU',
  /** The CNS's connector program on this computer. */
  econnector: 'VUZO_ECONNECTOR',
  econnectorDownloads: 'VUZO_ECONNECTOR_DOWNLOADS',
  econnectorSignIn: 'VUZO_ECONNECTOR_SIGN_IN',
  /** The OAuth endpoints of the mail providers; see backend/mail/README.md. */
  gmailSignIn: 'VUZO_GMAIL_SIGN_IN',
  gmailToken: 'VUZO_GMAIL_TOKEN',
  gmailIdentity: 'VUZO_GMAIL_IDENTITY',
  outlookSignIn: 'VUZO_OUTLOOK_SIGN_IN',
  outlookToken: 'VUZO_OUTLOOK_TOKEN',
  graph: 'VUZO_GRAPH',
  /** Where the programs for tunnels are downloaded. A running one is asked at its own address. */
  mcpTunnel: 'VUZO_MCP_TUNNEL',
  /** The e-paper tablet on this computer's USB port. Without a setting it has its maker's address. */
  tablet: 'VUZO_TABLET',
  /** The language models. Each address ends in a slash. */
  openai: 'VUZO_OPENAI',
  anthropic: 'VUZO_ANTHROPIC',
  google: 'VUZO_GOOGLE_AI',
  mistral: 'VUZO_MISTRAL',
  /** Gives out the tokens with which a window sends its sound to the speech service. */
  speechTokens: 'VUZO_SPEECH_TOKENS',
  /** The speech service itself, as ws:// or wss://, in place of the address that a doctor chose. */
  speech: 'VUZO_SPEECH',
  /** Connects this computer with the maker's support, as ws:// or wss://. */
  supportRelay: 'VUZO_SUPPORT_RELAY',
};
export type ServiceName = keyof typeof addressSettings;

/** Services that are open to anybody, some with a key of his own. The others have no default. */
const publicAddresses: Partial<Record<ServiceName, string>> = {
  openai: 'https://api.openai.com/v1/',
  anthropic: 'https://api.anthropic.com/v1/',
  google: 'https://generativelanguage.googleapis.com/v1beta/',
  mistral: 'https://api.mistral.ai/v1/',
  speechTokens: 'https://mp.speechmatics.com/',
  luxtrust: 'https://www.luxtrust.com/',
};

/** The default method is POST with a body, and GET without. */
export type ServiceRequest = RequestOptions &
  (
    | { method?: 'GET' | 'HEAD'; body?: undefined; json?: undefined; ifLost?: IfLost }
    | ({ method: 'PUT' | 'PATCH' | 'DELETE'; ifLost?: IfLost } & RequestBody)
    | ({ method?: 'POST'; ifLost: IfLost } & RequestBody)
  );

interface RequestBody {
  body?: string | Uint8Array;
  json?: unknown;
}

interface RequestOptions {
  /** For a program on this computer, in place of the service's address setting. */
  address?: string;
  /** Resolved against the service's address. */
  path?: string;
  query?: Record<string, string>;
  headers?: Record<string, string>;
  /** For the whole exchange. The default is 15 seconds. */
  timeoutMs?: number;
  /** Ends the exchange early. The refusal's reason is then "timeout", too. */
  signal?: AbortSignal;
  /** A client certificate with its key, and the authorities to trust instead of the system's, all as PEM. */
  tls?: Pick<https.RequestOptions, 'cert' | 'key' | 'ca'>;
}

export interface ServiceResponse {
  /** Where it came from in the end, after any redirects. */
  url: string;
  status: number;
  ok: boolean;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export const isServiceSetUp = (name: ServiceName): boolean => Boolean(process.env[addressSettings[name]]);

export const serviceAddress = (name: ServiceName): string =>
  process.env[addressSettings[name]] ||
  publicAddresses[name] ||
  refuse('service_not_set_up', { service: name });

/** For a service that is reached at several addresses, the preferred one first. */
export const serviceAddresses = (name: ServiceName): string[] =>
  serviceAddress(name)
    .split(',')
    .flatMap((address) => address.trim() || []);

/**
 * Sends one request to an outside service and returns its response, whatever the status. Without a response it
 * refuses with "service_not_sent" (safe to send again) or "service_outcome_unknown" (the service may have acted).
 */
export async function callService(name: ServiceName, request: ServiceRequest = {}): Promise<ServiceResponse> {
  let url = new URL(request.path ?? '', request.address ?? serviceAddress(name));
  for (const [field, value] of Object.entries(request.query ?? {})) url.searchParams.set(field, value);
  const timeout = AbortSignal.timeout(request.timeoutMs ?? 15_000);
  const signal = request.signal ? AbortSignal.any([timeout, request.signal]) : timeout;
  // Only plain downloads follow redirects: bodies and credentials go to the configured address alone.
  const isDownload = methodOf(request) === 'GET' && !request.headers && !request.tls;
  for (let redirects = 0; ; redirects++) {
    const response = await exchange(name, url, request, signal);
    const { location } = response.headers;
    const isRedirect = response.status >= 300 && response.status < 400;
    if (!isDownload || !isRedirect || !location || redirects === MAX_REDIRECTS) return response;
    url = new URL(location, url);
  }
}

/** Returns the body of a successful response, and refuses with "service_refused" otherwise. */
export function textOf({ ok, status, body }: ServiceResponse): string {
  return ok ? new TextDecoder().decode(body) : refuse('service_refused', { status });
}

/** It keeps connections apart by client certificate and trusted authorities. */
const keptConnections = new https.Agent({ keepAlive: true, timeout: 60_000 });
const MAX_REDIRECTS = 5;
const MAX_RESPONSE_BYTES = 100 * 1024 * 1024;
/** With TLS 1.3 the server rejects a client certificate after the handshake seems complete. */
const certificateAlert = /^ERR_SSL_.*ALERT_.*(CERTIFICATE|UNKNOWN_CA)/;

const methodOf = ({ method, body, json }: ServiceRequest) =>
  method ?? (body === undefined && json === undefined ? 'GET' : 'POST');

/** Whether a request does no harm if it arrives twice. It may then use a TLS connection that was kept open. */
export function isRepeatable(request: ServiceRequest): boolean {
  const { ifLost = ['GET', 'HEAD'].includes(methodOf(request)) ? 'read' : 'tell' } = request;
  return ifLost === 'read' || ifLost === 'repeat';
}

async function exchange(
  service: ServiceName,
  url: URL,
  request: ServiceRequest,
  signal: AbortSignal,
  mayReuse = isRepeatable(request),
): Promise<ServiceResponse> {
  const isJson = request.json !== undefined;
  const body = isJson ? JSON.stringify(request.json) : request.body;
  const isSecure = url.protocol === 'https:';
  let isConnected = false;
  let isReused = false;
  try {
    const response = await new Promise<http.IncomingMessage>((resolve, reject) => {
      const options = {
        ...request.tls,
        method: methodOf(request),
        headers: {
          ...(isJson && { 'content-type': 'application/json' }),
          // Node.js leaves it out for DELETE, and the service then sees no body.
          ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
          ...request.headers,
        },
        signal,
        // On a reused connection a failure doesn't tell whether the request had left.
        agent: isSecure && mayReuse ? keptConnections : false,
      };
      const outgoing = (isSecure ? https : http).request(url, options, resolve);
      outgoing
        .on('error', reject)
        .on('socket', (socket) => {
          isReused = isConnected = outgoing.reusedSocket;
          if (isReused) return;
          socket.once(isSecure ? 'secureConnect' : 'connect', () => {
            isConnected = true;
          });
        })
        .end(body);
    });
    const { statusCode: status = 0, headers } = response;
    return {
      url: url.href,
      status,
      ok: status >= 200 && status < 300,
      headers,
      body: await readBody(response),
    };
  } catch (error) {
    // The service may have closed the kept connection meanwhile.
    if (isReused && !signal.aborted) return exchange(service, url, request, signal, false);
    const { code, message } = error as NodeJS.ErrnoException;
    const reason = signal.aborted ? 'timeout' : (code ?? message);
    const mayHaveArrived = isConnected && !certificateAlert.test(reason);
    console.warn(`[service] ${service} did not answer: ${reason}`);
    throw new Refusal(mayHaveArrived ? 'service_outcome_unknown' : 'service_not_sent', { service, reason });
  }
}

async function readBody(response: http.IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response) {
    size += chunk.length;
    if (size > MAX_RESPONSE_BYTES) throw new Error('response too large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

declare module '../core/refusal.ts' {
  interface Refusals {
    services: 'service_not_set_up' | 'service_not_sent' | 'service_outcome_unknown' | 'service_refused';
  }
}
