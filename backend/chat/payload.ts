import { z } from 'zod';
import type { PracticeRole } from '#shared/chat/chat.ts';

/** What is sealed for the patient and for the doctor. The fields are written in this order. */
export interface ChatPayload {
  v: 1;
  type: 'text' | 'file';
  file?: { name: string; size: number; mime: string | null };
  body: string | null;
  lang: string;
  sender: { role: PracticeRole };
  reply_to?: { id: number; excerpt?: string };
  client_msg_id?: string;
  sent_at?: string;
  edited_at?: string;
}

/** What is read of a received payload; a field of another type counts as missing. */
export const receivedPayload = z.object({
  body: z.string().nullish().catch(null),
  lang: z.string().nullish().catch(null),
  reply_to: z
    .object({ excerpt: z.string().nullish().catch(null) })
    .nullish()
    .catch(null),
  client_msg_id: z.string().nullish().catch(null),
  file: z
    .object({
      name: z.string().nullish().catch(null),
      size: z.number().nullish().catch(null),
      mime: z.string().nullish().catch(null),
    })
    .nullish()
    .catch(null),
});
export type ReceivedPayload = z.output<typeof receivedPayload>;
