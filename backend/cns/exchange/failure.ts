import type { CnsFailure, CnsFailureKind, CnsStage } from '#shared/cns/failure.ts';
import { asObject } from '#shared/json.ts';
import { Refusal } from '../../core/refusal.ts';

/** What a transport knows about a failed exchange. */
export interface FailureMarks {
  /** Null for a failure before any service was asked. */
  stage: CnsStage | null;
  httpStatus?: number;
  /** The answer's text: XML, JSON or a gateway's page. */
  body?: string;
  /** From the answer's headers. */
  correlationId?: string;
  /** The network's error code, or "timeout". */
  code?: string;
  /** The request provably didn't reach the service. */
  neverConnected?: boolean;
  /** The answer came, but isn't the expected one. */
  unreadable?: boolean;
}

export class ExchangeError extends Error {
  constructor(
    message: string,
    readonly marks: FailureMarks,
  ) {
    super(message);
    this.name = 'ExchangeError';
  }
}

/** Turns `callService`'s refusals into a failure of this stage. Anything else is returned as it is. */
export function networkFailure(error: unknown, stage: CnsStage): unknown {
  if (!(error instanceof Refusal)) return error;
  const neverConnected = error.code === 'service_not_sent';
  if (!neverConnected && error.code !== 'service_outcome_unknown') return error;
  return new ExchangeError('', { stage, code: String(error.detail.reason), neverConnected });
}

/**
 * Sample codes, which the stand-ins answer: the CNS's own list isn't public (see backend/cns/README.md). Each of them
 * proves that the request was not carried out. Any other fault leaves the outcome open.
 */
const faultKinds: Readonly<Record<string, CnsFailureKind>> = {
  PROVIDER_NOT_ACTIVATED: 'code-not-activated',
  SERVICE_UNAVAILABLE: 'unavailable',
  PROVIDER_REFUSED: 'code-refused',
  INVOICE_REFUSED: 'invoice-refused',
  XML_XSD_VALIDATION: 'invoice-refused',
  // The faults of WS-Security, raised before a message is processed.
  InvalidSecurity: 'unknown',
  InvalidSecurityToken: 'unknown',
  FailedAuthentication: 'unknown',
  FailedCheck: 'unknown',
  MessageExpired: 'unknown',
};
const noAnswerCode = /^(timeout|ETIMEDOUT|ECONNRESET|ECONNABORTED|EPIPE)$/;
const unreachableCode = /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|DOCKER_NOT_RUNNING)$/;
const tlsRefusalCode = /^ERR_(SSL|TLS)_|CERT|^EPROTO$/;
const outagePage = /maintenance|service (temporarily )?unavailable|bad gateway|gateway time-?out/i;
const esanteRefusal = /status:(Requester|AuthnFailed|RequestDenied)|authentication failed|invalid_user/i;
const DETAIL_LENGTH = 300;

/** Says what kind of failure it is, and whether the CNS may have acted. Takes anything and never throws. */
export async function classifyCnsFailure(error: unknown): Promise<CnsFailure> {
  const marks: FailureMarks = error instanceof ExchangeError ? error.marks : { stage: null };
  const { stage, httpStatus, body = '', code = '' } = marks;
  const { fault, text } = await readErrorBody(body);
  const message = [fault, text].filter(Boolean).join(': ') || (error instanceof Error ? error.message : '');
  const hasAnswer = Boolean(httpStatus || body);
  const isNotSent = marks.neverConnected ?? (unreachableCode.test(code) || tlsRefusalCode.test(code));
  const isRefused = fault ? Object.hasOwn(faultKinds, fault) : httpStatus === 401 || httpStatus === 403;
  const { correlationId = null } = marks;
  const detail = [httpStatus && `HTTP ${httpStatus}`, code, correlationId, message]
    .filter(Boolean)
    .join(': ');
  return {
    stage,
    kind: kindOf(marks, fault),
    code: fault,
    noResponse: stage !== null && !hasAnswer && !isNotSent && noAnswerCode.test(code),
    outcomeUnknown: stage === 'cns' && !isNotSent && !isRefused,
    correlationId,
    detail: detail.slice(0, DETAIL_LENGTH) || null,
  };
}

function kindOf(marks: FailureMarks, fault: string | null): CnsFailureKind {
  const { stage, httpStatus = 0, body = '', code = '' } = marks;
  if (stage === 'certificate') return 'certificate-expired';
  if (!stage) return 'unknown';
  const isEsante = stage === 'esante';
  if (fault) {
    const kind = (Object.hasOwn(faultKinds, fault) && faultKinds[fault]) || 'unknown';
    const isMisplaced =
      (kind === 'code-refused' && isEsante) || (kind === 'invoice-refused' && stage !== 'cns');
    return isMisplaced ? 'unknown' : kind;
  }
  if (!httpStatus && !body) {
    if (noAnswerCode.test(code) || unreachableCode.test(code)) return 'unavailable';
    return isEsante && tlsRefusalCode.test(code) ? 'esante-refused' : 'unknown';
  }
  if ([502, 503, 504].includes(httpStatus)) return 'unavailable';
  if (isEsante && [401, 403].includes(httpStatus)) return 'esante-refused';
  if (marks.unreadable || outagePage.test(body) || /^[^<{]/.test(body.trim())) return 'unavailable';
  return isEsante && esanteRefusal.test(body) ? 'esante-refused' : 'unknown';
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** Reads a SOAP fault, a SAML status, or the eConnector's JSON error. */
async function readErrorBody(body: string): Promise<{ fault: string | null; text?: string }> {
  try {
    if (body.trimStart().startsWith('{')) {
      const answer = asObject(JSON.parse(body));
      const inner = asObject(answer.data);
      const first = (...values: unknown[]) =>
        values
          .map((value) => (typeof value === 'number' ? String(value) : value))
          .find(isFilled)
          ?.trim();
      return {
        fault: first(answer.errorCode, inner.errorCode) ?? null,
        text: first(answer.detail, inner.detail, inner.message, inner.error, answer.message, answer.error),
      };
    }
    const { findElement, findText, parseXml } = await import('#shared/xml/read.ts');
    const root = parseXml(body);
    const fault = findElement(root, 'Fault');
    if (!fault) return { fault: null, text: findText(root, 'StatusMessage') };
    const code = findText(fault, 'code') || findText(fault, 'faultcode')?.replace(/^.*:/, '');
    return { fault: code || 'Fault', text: findText(fault, 'faultstring') };
  } catch {
    return { fault: null };
  }
}
