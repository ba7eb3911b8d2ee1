/*
 * Puts the courses into the visits of both agendas, for HealthNet doctors only. Their code is
 * fetched when first drawn, and the place stays empty until then.
 */
import { lazy, Suspense } from 'react';
import type { FeedVisit, QueueVisit } from '../../agenda/visit-points.ts';
import { useIsHealthNetDoctor } from '../healthnet-doctor.ts';

/**
 * lazy expects a default export, so the named one is handed over as that.
 */
const QueueCourses = lazy(async () => ({ default: (await import('./queue-courses.tsx')).QueueCourses }));
const FeedCourses = lazy(async () => ({ default: (await import('./feed-courses.tsx')).FeedCourses }));

/** For the other doctors, a visit in the queue is paid as ever. */
export const QueueVisitSlot = (visit: QueueVisit) =>
  useIsHealthNetDoctor() ? (
    <Suspense>
      <QueueCourses {...visit} />
    </Suspense>
  ) : (
    visit.children
  );

export const FeedVisitSlot = (visit: FeedVisit) =>
  useIsHealthNetDoctor() && (
    <Suspense>
      <FeedCourses {...visit} />
    </Suspense>
  );
