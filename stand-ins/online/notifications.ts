/*
 * Stores each doctor's reminder and SMS settings in memory, and serves them together with a log of
 * sent messages. A change is checked field by field against the lists of known names and then
 * merged into the doctor's record. `canSendSms` reads that same record. The logs aren't recorded:
 * they are computed from the sample patients at each request, and are empty when the backend has
 * no history.
 */
import { json } from '../harness.ts';
import type { Backend } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';
import { hoursAgo, samplePatients } from './sample-history.ts';

/**
 * Every channel with every switch, twelve names such as `sms_remind_1h`.
 */
const switches = ['sms', 'email', 'push'].flatMap((channel) =>
  ['enabled', 'remind_1h', 'remind_1d', 'remind_3d'].map((which) => `${channel}_${which}`),
);
const texts = ['twilio_account_sid', 'twilio_auth_token', 'twilio_sms_sender'].concat(
  ...['sms_provider', 'smstools_client_id', 'smstools_client_secret'],
);
const maps = ['sms_custom_text', 'temp_patient_invite_sms_templates'];

/**
 * A field in none of the lists is refused. For the maps, null passes as an empty one, since
 * `Object(null)` has no values.
 */
const isOfItsType = (field: string, value: unknown): boolean =>
  (switches.includes(field) && typeof value === 'boolean') ||
  (texts.includes(field) && typeof value === 'string') ||
  (maps.includes(field) && Object.values(Object(value)).every((text) => typeof text === 'string'));

/** The SMS account and the reminders of each doctor, and what was sent to his patients. */
export class Notifications {
  private readonly byDoctor = new Map<number, Record<string, unknown>>();

  of(doctor: number): Record<string, unknown> {
    const known = this.byDoctor.get(doctor) ?? { email_enabled: true, email_remind_1d: true };
    // Stored even when only read, so that callers always hold the live record and can change it in
    // place.
    this.byDoctor.set(doctor, known);
    return known;
  }

  canSendSms(doctor: number): boolean {
    const settings = this.of(doctor);
    // Any provider but the first one named, or none at all, asks for the second pair. An empty
    // field counts as missing.
    const needed =
      settings.sms_provider === 'smstools'
        ? ['smstools_client_id', 'smstools_client_secret']
        : ['twilio_account_sid', 'twilio_auth_token'];
    return needed.every((field) => settings[field]);
  }
}

const sampleLogs = {
  sms: { count: 46, types: ['1d', '1h', 'time_change', 'status_change'], price: '0.0790' },
  email: { count: 31, types: ['created', '1d', '3d', 'document'], price: null },
  push: { count: 7, types: ['1d', 'chat_message'], price: null },
};

function logsOf(channel: keyof typeof sampleLogs) {
  const { count, types, price } = sampleLogs[channel];
  return Array.from({ length: count }, (_, index) => {
    // 7 shares no factor with the ten samples, so ten rows in a row show ten different patients.
    const [, name, email, phone] = samplePatients[(index * 7) % samplePatients.length]!;
    // Fails at index 4, 21 and 38: three times in 46 SMS, twice in 31 e-mails, once in 7 pushes.
    const hasFailed = index % 17 === 4;
    return {
      id: count - index,
      sent_at: hoursAgo(1 + index * 5),
      patient_name: name,
      recipient: channel === 'push' ? null : channel === 'email' ? email : phone,
      reminder_type: types[index % types.length],
      status: hasFailed ? 'failed' : 'sent',
      price: hasFailed ? null : price,
      message_body: hasFailed ? null : `Bonjour ${name},\nnous vous attendons à votre rendez-vous.`,
      error_message: hasFailed ? 'The destination could not be reached (unknown subscriber)' : null,
    };
  });
}

export function notificationRoutes({ hasHistory }: Backend, notifications: Notifications): Routes {
  return forSignedDoctors({
    'GET /calendar/manage/notification-settings': (_, doctor) => json(notifications.of(doctor!.id)),
    'PUT /calendar/manage/notification-settings'(request, doctor) {
      const changes = Object.entries(bodyOf(request));
      // Everything is checked before anything is stored, so one wrong field leaves the settings
      // untouched.
      const wrong = changes.find(([field, value]) => !isOfItsType(field, value));
      if (wrong) return refusal(400, `Invalid field ${wrong[0]}`);
      return json(Object.assign(notifications.of(doctor!.id), Object.fromEntries(changes)));
    },
    'GET /calendar/manage/notification-logs/:channel'({ url, params }) {
      // Looks at own keys only, so an inherited name such as `toString` isn't taken for a channel.
      if (!Object.hasOwn(sampleLogs, params.channel!)) return refusal(404, 'Unknown channel');
      const [limit, offset] = ['limit', 'offset'].map((field) => Number(url.searchParams.get(field)));
      const logs = hasHistory ? logsOf(params.channel as keyof typeof sampleLogs) : [];
      return json({ logs: logs.slice(offset, offset! + limit!), total: logs.length });
    },
  });
}
