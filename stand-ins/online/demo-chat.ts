/*
 * Fills a doctor's chat with ready-made conversations once the backend emits 'followed' for him.
 * The two extra accounts are added at once, while the messages wait for the event, because sealing
 * an answer needs the doctor's public key. A broadcast goes out first, then three patients write,
 * the last one with a picture that is built here byte by byte.
 */
import { crc32, deflateSync } from 'node:zlib';
import type { AppAccount, Backend } from './backend.ts';
import { sealFor } from './cipher.ts';
import { keyPair } from './demo-request.ts';

/** For the demo: once a doctor's agenda is online, his patients have written to him already. */
export function bringChats(backend: Backend, patient: AppAccount): void {
  const { chat, accounts } = backend;
  const others: AppAccount[] = [
    { id: 96, firstName: 'Marc', lastName: 'Schmit', birthDate: '1961-09-30', ...keyPair() },
    { id: 97, firstName: 'Nadia', lastName: 'Kremer', birthDate: '1990-01-22', ...keyPair() },
  ];
  accounts.push(...others);
  backend.events.on('followed', (doctorId) => {
    const doctor = backend.doctors.find(({ id }) => id === doctorId)!;
    // Without a public key nothing can be sealed for the doctor. One existing message of his means
    // that the chat is filled already, so a repeated event adds nothing.
    if (!doctor.publicKey || chat.messages.some((message) => message.doctorId === doctorId)) return;
    const [marc, nadia] = others as [AppAccount, AppAccount];
    const answer = (account: AppAccount, sender_role: string, body: string) => {
      const opened = { v: 1, type: 'text', body, lang: 'fr', sender: { role: sender_role } };
      const content_for_doctor = sealFor(doctor.publicKey!, Buffer.from(JSON.stringify(opened)));
      chat.add(doctor, account.id, { sender_role, opened, content_for_doctor });
    };
    const content = 'Le cabinet sera fermé le lundi de Pâques. En cas d’urgence, appelez la maison médicale.';
    const at = chat.now();
    const broadcast = {
      id: backend.nextId(),
      doctorId,
      content,
      sender_role: 'secretary',
      total_recipients: 3,
    };
    chat.broadcasts.push({ ...broadcast, created_at: at, updated_at: at });
    // These three accounts match total_recipients above, so the two have to change together.
    for (const { id } of [patient, marc, nadia])
      chat.add(doctor, id, {
        ...{
          sender_role: 'secretary',
          content_plain: content,
          is_broadcast: true,
          broadcast_id: broadcast.id,
        },
      });
    chat.write(marc, doctor, 'Bonjour, ma tension est à 13/8 ce matin.');
    answer(marc, 'doctor', 'Très bien, continuez le traitement.');
    chat.conversation(doctorId, marc.id).muted = true;
    chat.write(nadia, doctor, 'ACHETEZ MAINTENANT !!!');
    chat.conversation(doctorId, nadia.id).blocked = chat.now();
    chat.write(patient, doctor, 'Bonjour Docteur, depuis hier j’ai une rougeur au bras. Dois-je venir ?', {
      name: 'bras.png',
      bytes: redness(),
    });
  });
}

/** A drawn picture, as PNG: skin with a red spot. */
function redness(): Buffer {
  const [width, height] = [240, 160];
  const [skin, red] = [
    [232, 190, 165],
    [205, 95, 85],
  ];
  // Each PNG row starts with its filter byte, 0 for unfiltered, then come 240 * 3 colour bytes:
  // 721 bytes a row.
  const rows = Array.from({ length: height }, (_, y) => [
    0,
    ...Array.from({ length: width }, (_, x) => {
      // The share of red is 1 up to a distance of 34 from the centre, 0 from 46 on, with a soft
      // edge between. At x 130, y 40 the distance is 40, so the share is 6 / 12 = 0.5 and the
      // first tone 232 - 27 * 0.5 = 218.5, stored as 218.
      const share = Math.min(1, Math.max(0, (46 - Math.hypot((x - 130) / 1.5, y - 80)) / 12));
      return skin!.map((tone, at) => tone + (red![at]! - tone) * share);
    }).flat(),
  ]);
  const number = (value: number) => {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32BE(value);
    return bytes;
  };
  const chunk = (type: string, data: Uint8Array) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    // The length counts the data alone, but the checksum covers type and data together, as PNG
    // demands.
    return Buffer.concat([number(data.length), body, number(crc32(body))]);
  };
  // Eight bits a channel and colour type 2, which is RGB without alpha, must agree with the three
  // bytes per pixel in the rows.
  const header = Buffer.concat([number(width), number(height), Buffer.of(8, 2, 0, 0, 0)]);
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.from(rows.flat()))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
