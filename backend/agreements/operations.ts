/*
 * Declares the HTTP operations for reading, signing and postponing agreements, and for the DPA.
 * One factory builds the same set of routes for the user agreements and the agenda's documents, so
 * both families share their handlers and differ in path and permitted types. Each operation
 * validates its input, then hands over to documents.ts, dpa.ts or signing.ts. To sign, a client
 * asks for a code, verifies it, and posts the evidence to the accept route; the refusal table
 * there tells it whether its ticket has been used up.
 */
import { z } from 'zod';
import { agendaAgreementTypes, isAgendaAgreement, isUserAgreement } from '#shared/agreements/agreements.ts';
import { file } from '../core/calls/bytes.ts';
import { count, rowId, shortText, whole } from '../core/calls/fields.ts';
import { isDemoDoctor } from '../core/data/demo-practice.ts';
import type { DoctorData } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { agendaActivationOf, isOnlineBackendSetUp } from '../online/online.ts';
import {
  findPendingAgreement,
  isAgreementAccepted,
  latestAcceptedRow,
  postponeAgreement,
  toScreenAgreement,
} from './documents.ts';
import { acceptDpa, findPendingDpa, getAcceptedDpa, resendAcceptedDpa } from './dpa.ts';
import { email } from './receipt.ts';
import {
  acceptAgreement,
  requestSignatureCode,
  resendAgendaAgreementCopies,
  verifySignatureCode,
} from './signing.ts';

/**
 * Builds a 400 answer whose body keeps the shape of an acceptance result. The fields in `more` are
 * added last: 'Archiving refused' also carries ticketConsumed true and reason 'rejected'. The two
 * refusals without ticketConsumed are raised before acceptAgreement contacts the signing service;
 * the other three come after.
 */
const failedAcceptance = (error: string, more = {}) =>
  [400, { success: false, accepted: false, error, ...more }] as const;
const unsupportedType = { invalid_input: [400, { error: 'Unsupported agreement type' }] } as const;

/** Nothing can be signed without the service, so nothing is asked for. */
const pendingAgreement = ({ db }: DoctorData, type: string) =>
  isOnlineBackendSetUp() ? findPendingAgreement(db, type) : null;

/** The same five routes exist for the user agreements and for the agenda's documents. */
function signingOperations(family: string, isOfFamily: (type: string) => boolean) {
  // The type is trimmed before the family check, so an agenda type sent to a user-agreements route
  // already fails as invalid input.
  const type = shortText.trim().refine(isOfFamily);
  // A missing version or documentId becomes 0, not "the current one". prepareSigning compares both
  // literally, because its coalesce falls back to the row's own version on null but not on 0. A
  // request without them therefore ends as 'document_unavailable' unless a row really has those
  // numbers.
  const codeRequest = {
    type,
    version: whole.default(0),
    documentId: whole.default(0),
    email: email.default(''),
  };
  // A signature binds the doctor, so reading and postponing are for everybody, and signing isn't.
  const waitsForService = { needs: 'settings.access', seconds: 120, refusals: unsupportedType } as const;
  return {
    pending: operation(`GET ${family}/pending/:type`, {
      needs: 'user',
      reads: ['agreements', 'doctors'],
      refusals: unsupportedType,
      input: { type },
      run: ({ type }, call) => pendingAgreement(call, type),
    }),
    requestCode: operation(`POST ${family}/code/request`, {
      ...waitsForService,
      input: codeRequest,
      run: (request, call) => requestSignatureCode(call, request),
    }),
    verifyCode: operation(`POST ${family}/code/verify`, {
      ...waitsForService,
      input: { ...codeRequest, code: shortText.default('') },
      run: (request, call) => verifySignatureCode(call, request),
    }),
    accept: operation(`POST ${family}/accept`, {
      ...waitsForService,
      input: { type, acceptanceData: z.looseObject({ documentId: whole.catch(0) }) },
      refusals: {
        ...unsupportedType,
        'Current pending agreement not found': failedAcceptance('Current pending agreement not found'),
        'Acceptance evidence is invalid': failedAcceptance('Acceptance evidence is invalid'),
        'Invalid server receipt': failedAcceptance('Invalid server receipt', { ticketConsumed: true }),
        'Archiving refused': failedAcceptance('Archiving refused', {
          ticketConsumed: true,
          reason: 'rejected',
        }),
        'Signing service unreachable': failedAcceptance('Signing service unreachable', {
          ticketConsumed: true,
          reason: 'unreachable',
        }),
      },
      // The loose object lets the fields besides documentId through unchecked; acceptAgreement
      // validates them itself and refuses with 'Acceptance evidence is invalid'. The last argument
      // ends up in the signed package as signedFromClient.
      run: ({ type, acceptanceData }, call) => acceptAgreement(call, type, acceptanceData, !call.isAtServer),
    }),
    postpone: operation(`POST ${family}/postpone`, {
      needs: 'user',
      refusals: unsupportedType,
      input: { type, documentId: rowId.optional() },
      run: ({ type, documentId }, call) => postponeAgreement(call, type, documentId),
    }),
  };
}

const user = signingOperations('user-agreements', isUserAgreement);
const agenda = signingOperations('agenda-agreements', isAgendaAgreement);
/**
 * Shared by the three reads of accepted documents below. They exist for user agreements, and the
 * type check refuses agenda types.
 */
const ofUserType = {
  needs: 'user',
  reads: 'agreements',
  refusals: unsupportedType,
  input: { type: shortText.trim().refine(isUserAgreement) },
} as const;

export const agreementOperations = {
  'get-pending-agreement': user.pending,
  'request-agreement-code': user.requestCode,
  'verify-agreement-code': user.verifyCode,
  'accept-agreement': user.accept,
  'postpone-agreement': user.postpone,
  'get-pending-agenda-agreement': agenda.pending,
  'request-agenda-agreement-code': agenda.requestCode,
  'verify-agenda-agreement-code': agenda.verifyCode,
  'accept-agenda-agreement': agenda.accept,
  'postpone-agenda-agreement': agenda.postpone,

  'get-accepted-agreement': operation('GET user-agreements/accepted/:type', {
    ...ofUserType,
    run({ type }, { db }) {
      const row = latestAcceptedRow(db, type);
      return row ? toScreenAgreement(db, row) : null;
    },
  }),

  'is-agreement-accepted': operation('GET user-agreements/is-accepted/:type', {
    ...ofUserType,
    run: ({ type }, { db }) => ({ accepted: isAgreementAccepted(db, type) }),
  }),

  'read-agreement-proof': operation('GET user-agreements/proof/:type', {
    ...ofUserType,
    // An accepted row can lack a PDF, because signing stores null when the PDF couldn't be built.
    // That case answers not_found, just like a type that was never accepted.
    run: ({ type }, { db }) =>
      file(latestAcceptedRow(db, type)?.pdf_data ?? refuse('not_found'), {
        type: 'application/pdf',
        name: 'accord.pdf',
      }),
  }),

  /** What the gate of the agenda's pages needs to know. */
  'get-agenda-agreements': operation('GET agenda-agreements', {
    needs: 'user',
    reads: ['agreements', 'doctors'],
    run(_, call) {
      const { isActivated, activatedAt, pending } = agendaActivationOf(call);
      const isReal = !isDemoDoctor(call.doctor);
      // A demo doctor never gets documents to sign here, whatever the activation says. A real
      // doctor does once the agenda is activated or an activation is pending.
      const canSign = (isActivated || pending !== null) && isReal;
      // The `?? []` inside flatMap drops types with nothing pending, so the list holds documents
      // and no nulls. With two types of which one is waiting, it has one entry.
      return {
        isActivated,
        /** The service activates the agenda once the documents are signed. */
        isActivating: pending !== null && isReal,
        mustSignFirst: activatedAt !== null,
        pending: canSign ? agendaAgreementTypes.flatMap((type) => pendingAgreement(call, type) ?? []) : [],
      };
    },
  }),

  'send-pending-agenda-agreements': operation('POST agenda-agreements/resend-copies', {
    needs: 'user',
    // `void` lets the route answer at once, without waiting for the mail request. Failures are
    // logged and retried by the function itself, so the client doesn't hear of them.
    run: (_, call) => void resendAgendaAgreementCopies(call),
  }),

  'get-pending-dpa': operation('GET dpa/pending', {
    needs: 'settings.access',
    reads: 'agreements',
    // As with the other pending documents, the answer is null while the online backend isn't set
    // up.
    run: (_, { db }) => (isOnlineBackendSetUp() ? findPendingDpa(db) : null),
  }),

  'get-accepted-dpa': operation('GET dpa/accepted', {
    needs: 'settings.access',
    reads: 'agreements',
    run: (_, { db }) => getAcceptedDpa(db),
  }),

  'accept-dpa': operation('POST dpa/accept', {
    needs: 'settings.access',
    seconds: 120,
    input: {
      documentId: rowId.optional(),
      doctorEmail: shortText.trim().optional(),
      confirmations: z.record(z.string(), z.boolean()).default({}),
      readingTimeSeconds: count(0, Number.MAX_SAFE_INTEGER),
      scrollPercentage: count(0, 100),
      scrollEventsCount: count(0, Number.MAX_SAFE_INTEGER),
    },
    run: (acceptance, call) => acceptDpa(call, acceptance),
  }),

  'resend-dpa': operation('POST dpa/resend', {
    needs: 'settings.access',
    run: (_, call) => resendAcceptedDpa(call),
  }),
};
