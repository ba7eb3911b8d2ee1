import { askOnlineAgenda, isDoctorOnline } from '../agenda/agenda.ts';
import type { DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';

type Request = Parameters<typeof askOnlineAgenda>;

/** Asks the online agenda, which alone writes to patients: an offline one has neither reminders nor invitations. */
export const askAgendaService = async (
  here: DoctorData,
  route: Request[1],
  request?: Request[2],
): Promise<unknown> =>
  isDoctorOnline(here) ? askOnlineAgenda(here, route, request) : refuse('agenda_not_online');
