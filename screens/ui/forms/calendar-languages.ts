/* The names of months and weekdays for the calendars of @mantine/dates, which only know the English ones. */

import 'dayjs/locale/de';
import 'dayjs/locale/fr';
import 'dayjs/locale/lb';
