/*
 * Draws one line for each course that matters on the day of a visit, from what useDayCourses has
 * found. A line has the act held that day, the sessions done out of those allowed, and the end of
 * the title once it is near or past.
 */
import { Badge, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { daysBetween, printedDay } from '#shared/dates.ts';
import type { DayCourses } from './day-courses.ts';

/** The days before its end from which a title is marked. */
const NEAR_END = 14;

/** The courses of a patient on a day: the act held, how far they are, and a title that ends soon. */
export function CourseLine({ found, day }: { found: DayCourses; day: string }) {
  const { t } = useTranslation();
  const { courses, active, held, stateOf, today } = found;
  // A course needs acts, and either a session that day or to be active and dated no later than the
  // day. One without a date passes.
  const shown = courses.filter(
    (course) =>
      course.actes.length > 0 &&
      (held.some((each) => each.course === course) ||
        (active.includes(course) && (!course.date || course.date <= day))),
  );
  if (!shown.length)
    return day > today ? (
      <Badge color="gray">{t('healthNet.course.noOrdonnance', 'Pas d’ordonnance')}</Badge>
    ) : null;
  return shown.map((course) => {
    const { done, allowed } = stateOf(course);
    const session = held.find((each) => each.course === course)?.session;
    const end = course.status === 'ok' ? course.reply?.validTo : null;
    // Counted from today, not from the visit. Without an end it is 15, above the limit; 0 is still
    // orange, -1 is red.
    const daysLeft = end ? daysBetween(today, end) : NEAR_END + 1;
    return (
      <Group key={course.id} gap="xs">
        {session && (
          <Badge size="lg" color="green">
            {session.acte}
          </Badge>
        )}
        <Text span>
          {done} / {allowed}
        </Text>
        {end && daysLeft <= NEAR_END && (
          <Text span size="sm" c={`var(--mantine-color-${daysLeft < 0 ? 'red' : 'orange'}-light-color)`}>
            {daysLeft < 0
              ? t('healthNet.course.expiredOn', 'Titre expiré le {{date}}', { date: printedDay(end) })
              : `→ ${printedDay(end)}`}
          </Text>
        )}
      </Group>
    );
  });
}
