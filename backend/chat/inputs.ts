import { z } from 'zod';
import { practiceRoles } from '#shared/chat/chat.ts';
import { oneOf, rowId, shortText } from '../core/calls/fields.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { ONLINE_SECONDS } from '../online/online.ts';
import { refusalsWith } from './refusals.ts';

/* What the operations of the chat have in common. */

export const needs = 'chat.access';
export const senderRole = oneOf(...practiceRoles);
export const conversation = { backendPatientId: rowId };
export const message = { ...conversation, messageId: rowId };
export const lang = shortText.nullish().transform((given) => given || 'fr');
/** Other programs leave it out, and then can't safely repeat a send. */
export const clientMsgId = shortText.nullish().transform((given) => given?.trim() || crypto.randomUUID());

/** Only for a further try: see `Attempt`. */
export const writtenAfter = rowId.or(z.literal(0)).nullish();

export const refusals = refusalsWith();

/** What asks the online service. A text may need the patient's new key, and then a second attempt. */
export const remote = { needs, refusals, seconds: 2 * ONLINE_SECONDS } as const;

export const changed = ({ doctor }: DoctorData, backendPatientId: number | null) =>
  announce('chat', doctor, { backendPatientId });
