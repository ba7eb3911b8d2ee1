import { useEffect } from 'react';
import { useRecordStore } from '../../record/store/record.ts';
import { useIsHealthNetDoctor } from '../healthnet-doctor.ts';
import { useVisitCourse } from './courses.ts';

/** Tells the record for which course the visit counts that is being written. It draws nothing. */
export const VisitCourse = ({ patientId }: { patientId: number }) =>
  useIsHealthNetDoctor() && <Target patientId={patientId} />;

function Target({ patientId }: { patientId: number }) {
  const store = useRecordStore(patientId);
  const { courseId } = useVisitCourse(patientId);
  useEffect(() => {
    store.visitCourseId = courseId;
  }, [store, courseId]);
  return null;
}
