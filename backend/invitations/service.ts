import { type AgendaAsked, askOnlineAgenda, isDoctorOnline } from '../agenda/agenda.ts';
import type { DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';

/** Asks the online agenda, which alone writes to patients: an offline one has neither reminders nor invitations. */
export const askAgendaService = async (here: DoctorData, ...asked: AgendaAsked): Promise<unknown> =>
  isDoctorOnline(here) ? askOnlineAgenda(here, ...asked) : refuse('agenda_not_online');
