import { z } from 'zod';

/** An empty text counts as absent. */
export const filled = z.string().min(1).optional().catch(undefined);

/** A failure always has a code, and a success none. */
export const codeOf = ({ success, errorCode }: { success: boolean; errorCode?: string }) =>
  success ? undefined : (errorCode ?? 'unknown');
