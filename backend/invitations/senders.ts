import { agendaAgreementTypes } from '#shared/agreements/agreements.ts';
import type { SenderProfile } from '#shared/invitations/texts.ts';
import { isDoctorOnline } from '../agenda/agenda.ts';
import { findPendingAgreement } from '../agreements/agreements.ts';
import { getPractice } from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { getDoctorRow } from '../doctors/doctors.ts';

/** A doctor as the invitation pages see him. */
export interface InviteSender {
  code: string;
  name: string;
  profile: SenderProfile;
  hasAccount: boolean;
  /** Why no wave can be sent in his name: no account at the online agenda, or unsigned agreements. */
  issue: 'account' | 'agreement' | null;
  practiceName: string;
}

function senderOf(here: DoctorData): InviteSender {
  const { db, doctor } = here;
  const row = getDoctorRow(db);
  const { title, name, surname, numeroRue, rue, codePostal, localite, telephone, fax, email } = row ?? {};
  const hasAccount = isDoctorOnline(here);
  return {
    code: doctor,
    name: doctorDisplayName(db) ?? doctor,
    profile: { title, name, surname, numeroRue, rue, codePostal, localite, telephone, fax, email },
    hasAccount,
    issue: !hasAccount || row?.archived ? 'account' : mustSign(here) ? 'agreement' : null,
    practiceName: getPractice()?.practiceName ?? '',
  };
}

/** A new version of an agreement that was accepted before holds nothing up. */
const mustSign = ({ db }: DoctorData): boolean =>
  agendaAgreementTypes.some((type) => findPendingAgreement(db, type)?.hasPriorAcceptance === false);

export const getInviteSender = operation('GET patient-invites/sender', {
  needs: 'settings.access',
  reads: ['doctors', 'agreements', 'agendaMode', 'settings'],
  run: (_, call) => senderOf(call),
});

export const senderOperations = {
  'get-invite-sender': getInviteSender,
  'get-practice-invite-senders': operation('desktop', {
    needs: 'delegated',
    others: true,
    run: (_, call) => call.ofPractice(getInviteSender, {}),
  }),
};
