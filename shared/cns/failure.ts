/** The step that failed: the doctor's certificate, the eHealth login, the trust service, or the exchange itself. */
export type CnsStage = 'certificate' | 'esante' | 'mysecu' | 'cns';

export type CnsFailureKind =
  | 'certificate-expired'
  | 'code-not-activated'
  | 'unavailable'
  | 'code-refused'
  | 'invoice-refused'
  | 'esante-refused'
  | 'unknown';

/** A failed exchange with the CNS, in terms that the doctor can act on. */
export interface CnsFailure {
  stage: CnsStage | null;
  kind: CnsFailureKind;
  /** The fault code of the answer. */
  code: string | null;
  /** The request left, and no answer came. */
  noResponse: boolean;
  /** The CNS may have acted on the request. */
  outcomeUnknown: boolean;
  /** By which the CNS finds the exchange again. */
  correlationId: string | null;
  /** Technical, for support. */
  detail: string | null;
}
