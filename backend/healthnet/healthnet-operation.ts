import type { z } from 'zod';
import type { HealthNetProblem } from '#shared/healthnet/problems.ts';
import type { Call } from '../core/operation.ts';
import { type Operation, operation } from '../core/operation.ts';
import { type Refusal, refuse } from '../core/refusal.ts';

type Declaration<Shape extends z.ZodRawShape, Answer> = Omit<
  Parameters<typeof operation<Answer, Shape>>[1],
  'needs' | 'run'
> & {
  needs?: Operation['needs'];
  run(input: z.output<z.ZodObject<Shape>>, call: Call): Answer | Promise<Answer>;
};

/** An operation at "healthnet/NAME". Other programs call it too, and read refusals as `{ error: "healthnet:CODE" }`. */
export const healthNetOperation = <Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  name: string,
  declaration: Declaration<Shape, Answer>,
): Operation<Shape, Answer> =>
  operation<Answer, Shape>(`POST healthnet/${name}`, {
    needs: 'patients.profile',
    refusals: inOwnForm,
    ...declaration,
  });

/** Names the memo, or whatever else the problem concerns, in `about`. */
export const refuseHealthNet = (problem: HealthNetProblem, about: string | number = ''): never =>
  refuse(`healthnet:${problem}`, { detail: String(about) });

/** "healthnet:matricule:57", as other programs and stored problems name it. */
export const refusalText = ({ code, detail }: Refusal): string =>
  [code, detail.detail].filter(Boolean).join(':');

function inOwnForm(refusal: Refusal) {
  const { code, detail } = refusal;
  if (!code.startsWith('healthnet:')) return undefined;
  return [422, { error: refusalText(refusal), refusal: { code, detail } }] as const;
}
