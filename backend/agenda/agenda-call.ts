import type { z } from 'zod';
import { isAgendaOffline } from '#shared/agenda/status.ts';
import type { ChangeKind } from '../core/events.ts';
import { type Call, type Needs, type Operation, operation, type Route } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { ONLINE_SECONDS } from '../online/online.ts';
import { getDoctorCalendarMode, isDoctorOnline } from './mode.ts';

interface AgendaCall<Shape extends z.ZodRawShape, Answer> {
  input?: Shape;
  /** Any signed-in user by default. */
  needs?: Needs;
  reads?: ChangeKind | readonly ChangeKind[];
  status?: 201;
  /** The call creates something, which a repetition after a lost answer must not double. `offline` is synchronous then. */
  once?: true;
  /** Answers from the doctor's own database. */
  offline(input: z.output<z.ZodObject<Shape>>, call: Call): Answer | Promise<Answer>;
  /** Answers from the online agenda, or from its copy while the service is away. */
  online(input: z.output<z.ZodObject<Shape>>, call: Call): Answer | Promise<Answer>;
}

/** Declares an operation that is answered by the source of its doctor's agenda. */
export function agendaCall<Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  route: Route,
  { offline, online, needs = 'user', ...declaration }: AgendaCall<Shape, Answer>,
): Operation<Shape, Answer> {
  const isWrite = !route.startsWith('GET ');
  return operation<Answer, Shape>(route, {
    ...declaration,
    needs,
    seconds: ONLINE_SECONDS,
    run(input, call) {
      const mode = getDoctorCalendarMode(call);
      if (mode === 'transferring' && isWrite) refuse('calendar_transferring');
      const { once } = declaration;
      if (isAgendaOffline(mode)) return once ? call.once(() => offline(input, call)) : offline(input, call);
      if (!isDoctorOnline(call)) refuse('agenda_not_set_up');
      return once ? call.onceOutside(() => online(input, call)) : online(input, call);
    },
  });
}
