import { onlineDoctorId } from '../../online/online.ts';
import { listCopyDoctors } from './copy/doctors.ts';
import { Fields, readList } from './fields.ts';
import { askOnlineAgenda } from './request.ts';

/**
 * Lists everybody whom a practice of the online agenda shows, with the field names that other programs read. Whose
 * doctor isn't on this computer has no `doctor_code`.
 */
export async function listPublicPracticePersons(practiceId: number) {
  const codes = new Map(listCopyDoctors().map(({ doctor, db }) => [onlineDoctorId(db), doctor]));
  return readList(await askOnlineAgenda(null, `GET practices/${practiceId}/persons`), (answer) => {
    const from = new Fields(answer);
    const [id, doctorId] = [from.id('id'), from.id('doctorId')];
    if (!id) return null;
    return {
      id,
      full_name: from.text('fullName', 'name') ?? `#${id}`,
      doctor_id: doctorId,
      doctor_code: codes.get(doctorId) ?? null,
      practice_id: practiceId,
      offline_agenda: 0,
      doctena_practice_id: from.id('doctenaPracticeId'),
      doctena_calendar_id: from.id('doctenaCalendarId'),
    };
  });
}

/** Lists the practices of doctors, given by their ids at the online agenda. */
export const getPracticesByDoctorIds = (doctorIds: number[]): Promise<unknown> =>
  askOnlineAgenda(null, 'POST practices/by-doctors', { json: { doctorIds }, ifLost: 'read' });
