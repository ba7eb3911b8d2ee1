import { randomBytes, randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { renewKeys } from '#stand-ins/online/chat.ts';
import { onlineStorage } from '#stand-ins/online/storage.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { step } from '../db/steps/219-chat-cards.ts';
import { testMigrationContext } from '../db/testing.ts';
import { keyPairFrom } from '../online/cipher.ts';
import { testAccount, testOnlineBackend } from '../online/testing.ts';
import { writeCard } from '../patients/cards/card.ts';
import { setPatientBackendId } from '../patients/patients.ts';
import { jean } from '../patients/testing.ts';
import { syncChat } from './sync.ts';

/**
 * Account 501 is linked to a card in the practice, while 502 exists only at the service. Tests
 * about strangers and missing links start from this difference.
 */
async function openChat() {
  const here = testPractice();
  const service = await testOnlineBackend(here);
  await testStandIn('VUZO_ONLINE_STORAGE', onlineStorage);
  const { backend } = service;
  const account = testAccount({ id: 501 });
  backend.accounts.push(account, testAccount({ id: 502, firstName: 'Jos' }));
  const patientId = writeCard(here.db, null, { ...jean, surname: 'Muster', name: 'Anna' });
  setPatientBackendId(here, patientId, account.id);
  const registered = backend.doctors[0]!;
  // The chat is open to named users only.
  const ask = await here.userWithout('tasks.boards');
  // Leaving out client_msg_id, or passing undefined, makes a new message; passing an earlier id
  // makes the call a retry of that message. The tests on lost answers depend on this.
  const send = (body: string, client_msg_id: string = randomUUID(), more: object = {}) =>
    ask('send-chat-message', { backendPatientId: 501, body, sender_role: 'doctor', client_msg_id, ...more });
  // Syncs first, because the inbox is read from what the practice has stored; without it, a
  // message just written at the service could be missing.
  const inbox = async () => {
    await ask('sync-chat');
    return ask('get-chat-inbox');
  };
  const messages = async () => (await ask('get-chat-messages', { backendPatientId: 501 })).messages;
  // Deleted messages drop out, but one without opened content stays in the list as undefined, so a
  // comparison with the expected texts fails instead of passing over it.
  const onPhone = () =>
    backend.chat.messages.flatMap(({ opened, deleted_at }) => (deleted_at ? [] : opened?.body));
  // The order matters: ask has to come after the spread of here, whose own ask has no named user
  // and is kept as askUnnamed.
  return {
    ...here,
    ...service,
    ask,
    askUnnamed: here.ask,
    account,
    registered,
    patientId,
    send,
    inbox,
    messages,
    onPhone,
    chat: backend.chat,
  };
}
type Chat = Awaited<ReturnType<typeof openChat>>;
let here: Chat;
beforeEach(async () => {
  here = await openChat();
});

test('a question stands in the inbox with its patient, until it is answered, read or put aside', async () => {
  const { chat, account, registered, inbox, ask, send, patientId, onPhone } = here;
  const question = chat.write(account, registered, 'Puis-je arrêter le traitement ?');
  const [conversation] = (await inbox()).conversations;
  expect(conversation).toMatchObject({
    ...{ patient_id: 501, doctor_unread_count: 1, awaitsReply: true },
    card: { id: patientId, name: 'Muster Anna', birthDate: '1985-07-14' },
    lastMessage: { body: 'Puis-je arrêter le traitement ?', senderRole: 'patient' },
  });
  // Reading and putting aside are two steps with separate effects: the first brings the unread
  // count to 0, the second ends awaitsReply.
  await ask('mark-chat-read', { backendPatientId: 501, last_read_message_id: question.id });
  expect(await ask('count-chat-unread')).toBe(0);
  await ask('dismiss-chat', { backendPatientId: 501, last_message_id: question.id });
  expect((await inbox()).conversations[0]).toMatchObject({ awaitsReply: false });

  // The quote is sent shortened on purpose. After the edit below, the phone's copy carries the
  // question's full text, so the excerpt comes from the stored question and not from what the
  // caller sent.
  const reply = { reply_to: { id: question.id, excerpt: 'Puis-je arrêter' } };
  const { message } = await send(' Non, encore 5 jours. ', undefined, reply);
  expect(onPhone().at(-1)).toBe('Non, encore 5 jours.');
  expect(message).toMatchObject({ senderRole: 'doctor', replyToMessageId: question.id });
  // A secretary corrects the doctor's message, yet the sender on the phone remains the doctor: an
  // edit changes the text, not who wrote it.
  await ask('edit-chat-message', {
    ...{ backendPatientId: 501, messageId: message.id },
    ...{ body: 'Non, encore 6 jours.', sender_role: 'secretary' },
  });
  expect(chat.messages.at(-1)!.opened).toMatchObject({
    sender: { role: 'doctor' },
    reply_to: { id: question.id, excerpt: 'Puis-je arrêter le traitement ?' },
  });
  await ask('set-chat-reaction', {
    ...{ backendPatientId: 501, messageId: question.id },
    emoji: '👍',
    sender_role: 'doctor',
  });
  expect(await here.messages()).toMatchObject([
    { reactions: [{ reactor: 'doctor', emoji: '👍' }] },
    { body: 'Non, encore 6 jours.', editedAt: expect.any(String) },
  ]);
});

test('the service’s card number never puts a stranger’s name on a question', async () => {
  const { chat, account, registered, inbox, standIn, patientId, db } = here;
  // Without the stored link, the only lead to a card is the number that the account gives for the
  // doctor's place, here 1.
  db.run`UPDATE patients SET backend_patient_id = NULL`;
  Object.assign(account, { cards: { 1: patientId }, matricule: undefined, birthDate: '1985-07-14' });
  // The last send of the test before is followed by a sync, which would take the refusal.
  await wait(300);
  await inbox();
  chat.write(account, registered, 'Bonjour');
  const card = async () => (await inbox()).conversations[0]!.card?.id;
  // The refused read leaves the question without a name but isn't kept as a verdict: the next
  // inbox call asks again and finds the card.
  standIn.next('refuse', 'GET /patients/501');
  expect(await card()).toBeUndefined();
  expect(await card()).toBe(patientId);

  // At this place of the doctor, the number is somebody else's.
  const other = writeCard(db, null, { ...jean, name: 'Luc', surname: 'Thill', matricule: '1950010112345' });
  // The number now leads to a card with another name and matricule, so the card shown a moment ago
  // has to disappear as well.
  account.cards = { 1: other };
  expect(await card()).toBeUndefined();
  // Counts the reads of this account. A mismatch is remembered, so another inbox call with the
  // same number must not ask the service again.
  const reads = () => standIn.requests.filter(({ url }) => url.pathname === '/patients/501').length;
  const before = reads();
  expect(await card()).toBeUndefined();
  expect(reads()).toBe(before);

  // A father writes about his son.
  const son = { firstName: 'Luc', lastName: 'Thill', birthDate: '2019-05-04', matricule: undefined };
  here.backend.accounts.push(testAccount({ id: 503, ...son }));
  // The card matches neither the name nor the birth date of the account that writes, only those of
  // its child 503. It is a new card number, so the mismatch remembered for the previous one
  // doesn't stand in its way.
  account.family = [{ patientId: 503, relationshipType: 'child' }];
  account.cards = {
    1: writeCard(db, null, {
      ...jean,
      name: 'Luc',
      surname: 'Thill',
      matricule: '',
      noMatricule: true,
      birthDate: '2019-05-04',
    }),
  };
  expect(await card()).toBe(account.cards[1]);
});

test('after the update, who has left the app keeps his name, and a stranger’s goes with the first answer', async () => {
  const { chat, backend, account, registered, inbox, standIn, patientId, db } = here;
  db.run`UPDATE patients SET backend_patient_id = NULL`;
  const other = writeCard(db, null, { ...jean, name: 'Luc', surname: 'Thill', matricule: '1950010112345' });
  const stranger = backend.accounts[1]!;
  // Both accounts carry a card number: 501 the right one, though its owner has left, and 502 that
  // of somebody else.
  Object.assign(account, { cards: { 1: patientId }, hasLeft: true });
  stranger.cards = { 1: other };
  for (const each of [account, stranger]) chat.write(each, registered, 'Bonjour');
  const cards = async () => (await inbox()).conversations.map(({ card }) => card?.id);
  await cards();
  // The first cards call created the rows; this puts them in the state that the update step starts
  // from, with a card number on each conversation and no verdict about it.
  db.run`UPDATE chat_conversations SET refused_card = NULL,
    external_patient_id = iif(backend_patient_id = 501, ${patientId}, ${other})`;
  step(db, testMigrationContext);

  const accounts = () =>
    Promise.all([patientId, other].map((each) => here.ask('get-chat-account', { patientId: each })));
  // A number taken over by the step isn't enough to lead from a card to an account, even where the
  // inbox still shows the name. Otherwise a text meant for one patient could go to another's
  // account.
  expect(await accounts()).toEqual([null, null]);
  standIn.next('refuse', 'GET /patients/502');
  // The newest conversation comes first, so 502 stands before 501. While its account can't be
  // read, the old name stays; the next call gets an answer and removes it.
  expect(await cards()).toEqual([other, patientId]);
  expect(await accounts()).toEqual([null, null]);
  expect(await cards()).toEqual([undefined, patientId]);
  // The prefix covers 501 and 502 together, so an unchanged count shows that neither account was
  // read again.
  const reads = () => standIn.requests.filter(({ url }) => url.pathname.startsWith('/patients/50')).length;
  const before = reads();
  expect(await cards()).toEqual([undefined, patientId]);
  expect(reads()).toBe(before);
  // Altering the stored text makes the remembered verdicts unusable. The service is then asked
  // again, two reads in all, and the result is the same.
  db.run`UPDATE chat_conversations SET refused_card = replace(refused_card, '-', '/')`;
  expect(await cards()).toEqual([undefined, patientId]);
  expect(reads()).toBe(before + 2);
});

test('without users the chat is closed, but somebody learns that patients write', async () => {
  const { chat, account, registered, inbox, ask, askUnnamed, db } = here;
  chat.write(account, registered, 'J’ai mal à la poitrine');
  await inbox();
  expect(await ask('is-chat-unattended')).toBe(false);
  // With no users left, the warning must still be answered to somebody without a name, while the
  // inbox itself stays closed to the same caller.
  db.run`DELETE FROM users`;
  expect(await askUnnamed('is-chat-unattended')).toBe(true);
  await expect(askUnnamed('get-chat-inbox')).rejects.toThrow('permission_denied');
});

test('a text reaches the patient once, whatever is lost, and is kept until then', async () => {
  const { standIn, send, onPhone, ask, account, backend, messages } = here;
  const id = randomUUID();
  // The sender sees an error although the text may have reached the service. The practice
  // therefore keeps it as unsent under its client id, which is what makes a retry recognisable.
  standIn.next('cut', 'POST /calendar/chat/conversations/501/messages');
  await expect(send('Résultats en ordre', id)).rejects.toThrow();
  const { unsent } = await ask('get-chat-messages', { backendPatientId: 501 });
  expect(unsent).toMatchObject([{ clientMsgId: id, body: 'Résultats en ordre' }]);
  // Two retries at once, as from an impatient second click, must still end in a single message on
  // the phone.
  await Promise.all([send('Résultats en ordre', id), send('Résultats en ordre', id)]);
  // The answer may also be lost between the practice server and a workstation, and a colleague may correct the text.
  const { id: messageId } = (await messages()).at(-1)!;
  const correction = {
    backendPatientId: 501,
    messageId,
    body: 'Tout est en ordre',
    sender_role: 'doctor',
  } as const;
  await ask('edit-chat-message', correction);
  await messages();
  // The late retry carries the old text under the old id. It gets the existing message back and
  // must not undo the correction.
  expect((await send('Résultats en ordre', id)).message.id).toBe(messageId);
  expect(onPhone()).toEqual(['Tout est en ordre']);

  // The patient's key pair is replaced between two sends, so a text sealed for the earlier key
  // would be of no use to the new phone.
  renewKeys(backend, account, keyPairFrom(randomBytes(32)));
  await send('Avec le nouveau téléphone');
  expect(onPhone().at(-1)).toBe('Avec le nouveau téléphone');
  expect((await messages()).at(-1)).toMatchObject({ body: 'Avec le nouveau téléphone' });
  await expect(
    ask('send-chat-message', { backendPatientId: 999, body: 'x', sender_role: 'doctor' }),
  ).rejects.toThrow('chat_no_patient_key');
});

test('a text that failed never arrives after its correction, unless somebody wants that', async () => {
  const { standIn, send, onPhone, ask } = here;
  const id = randomUUID();
  await send('Bonjour');
  standIn.next('refuse', 'POST /calendar/chat/conversations/501/messages');
  await expect(send('Prenez 2 comprimés.', id)).rejects.toThrow();
  await send('Non, pardon : 1 seul.');
  const [unsent] = (await ask('get-chat-messages', { backendPatientId: 501 })).unsent;
  // The after value names the last message the sender took into account. The correction is newer,
  // so the retry is refused, and the refusal carries the overtaking text and a new after with
  // which the sender can insist.
  const refusal = await send('Prenez 2 comprimés.', id, { after: unsent!.after }).catch((error) => error);
  expect(refusal).toMatchObject({ code: 'chat_overtaken', detail: { text: 'Non, pardon : 1 seul.' } });
  expect(onPhone()).toEqual(['Bonjour', 'Non, pardon : 1 seul.']);
  // A refused retry leaves the unsent text exactly as it was, so it can still be sent or dropped
  // later.
  expect((await ask('get-chat-messages', { backendPatientId: 501 })).unsent).toEqual([unsent]);
  await send('Prenez 2 comprimés.', id, { after: refusal.detail.after });
  expect(onPhone().at(-1)).toBe('Prenez 2 comprimés.');

  const failBoth = async () => {
    for (const body of ['Venez lundi.', 'À jeun.']) {
      standIn.next('refuse', 'POST /calendar/chat/conversations/501/messages');
      await expect(send(body)).rejects.toThrow();
    }
    const [first, second] = (await ask('get-chat-messages', { backendPatientId: 501 })).unsent;
    // The intersection with object only removes undefined from the type, as the destructured
    // elements may be missing.
    const retry = ({ body, clientMsgId }: typeof first & object, after: number | undefined) =>
      send(body, clientMsgId, { after });
    return { first: first!, second: second!, retry };
  };
  // Several that failed leave in their order without a question.
  const { first, second, retry } = await failBoth();
  // Once the first has left, it is newer than second.after. It still doesn't count as overtaking
  // the second, or a row of failed texts would raise a question at each one.
  await retry(first, first.after);
  await retry(second, second.after);
  expect(onPhone().slice(-2)).toEqual(['Venez lundi.', 'À jeun.']);
  // Who sends one in spite of a correction hasn't said so of the next.
  const again = await failBoth();
  const correction = await send('Finalement mardi.');
  // Passing the correction's id says that the sender has seen it, but for this text alone; the
  // second keeps its older after and is stopped.
  await retry(again.first, correction.message.id);
  await expect(retry(again.second, again.second.after)).rejects.toThrow('chat_overtaken');
});

test('what was once readable stays so without its key, and a correction that can’t be read is marked', async () => {
  const { chat, account, registered, inbox, messages } = here;
  const message = chat.write(account, registered, 'Avant');
  await inbox();
  // The content can no longer be opened, but edited_at is unchanged, so the stored text is still
  // the current one. Only a new edited_at, as set below, shows that a correction was missed.
  message.content_for_doctor = 'sealed for a key that is gone';
  expect(await messages()).toEqual([expect.not.objectContaining({ isOutdated: true })]);
  message.edited_at = chat.now();
  expect(await messages()).toMatchObject([{ body: 'Avant', isOutdated: true }]);
  // No readable text was ever stored for this one, so there is nothing to fall back on: it appears
  // with a null body instead of being left out.
  chat.add(registered, 501, { content_for_doctor: 'never readable here' });
  expect(await messages()).toMatchObject([{ body: 'Avant' }, { body: null, decryptFailed: true }]);
  expect((await inbox()).conversations).toHaveLength(1);
});

test('what was read before shows soon, however long the service takes', async () => {
  const { chat, account, registered, standIn, ask, inbox } = here;
  chat.write(account, registered, 'Bonjour');
  await inbox();
  // The earlier inbox call has stored the message. With the service stalled, the request has to
  // answer from that copy and mark it as offline instead of waiting.
  standIn.next('stall', 'GET /calendar/chat/conversations/501/messages');
  const page = await ask('get-chat-messages', { backendPatientId: 501 });
  expect(page).toMatchObject({ isOffline: true, messages: [{ body: 'Bonjour' }] });
});

test('a list that fails holds up no other, and what the service no longer lists goes', async () => {
  const { chat, account, registered, standIn, ask, doctor, db } = here;
  for (let number = 1; number <= 201; number++) chat.write(account, registered, `Question ${number}`);
  // The refusal of the reactions makes the whole sync reject, yet conversations and all 201
  // messages must have been stored. The limit of 250 lets one page show them.
  standIn.next('refuse', 'GET /calendar/chat/reactions');
  await expect(ask('sync-chat')).rejects.toThrow('service_refused');
  expect((await ask('get-chat-inbox')).conversations).toHaveLength(1);
  const { messages } = await ask('get-chat-messages', { backendPatientId: 501, limit: 250 });
  expect(messages).toHaveLength(201);

  // Read up to the last but one: the last is still new.
  await ask('mark-chat-read', { backendPatientId: 501, last_read_message_id: messages.at(-2)!.id });
  expect(await ask('count-chat-unread')).not.toBe(0);
  // The service now lists nothing, so a sync has to remove the conversation here too, although its
  // last message was still unread.
  chat.messages = [];
  await syncChat({ doctor, db }, true);
  expect((await ask('get-chat-inbox')).conversations).toEqual([]);
});

test('a photo is filed with the patient who sent it, and a document goes only to its own patient', async () => {
  const { chat, account, registered, ask, inbox, patientId, db, userWithout } = here;
  const { id } = chat.write(account, registered, 'Voilà', {
    name: 'bras.png',
    bytes: Buffer.from('‰PNG photo'),
  });
  await inbox();
  const place = { backendPatientId: 501, messageId: id };
  expect(await ask('download-chat-file', place)).toMatchObject({ name: 'bras.png', mime: 'image/png' });
  // A second card, to which the account isn't linked; filing the photo there must fail before the
  // right card is tried.
  const other = writeCard(db, null, { ...jean, surname: 'Thill', matricule: '502' });
  await expect(ask('save-chat-file', { ...place, local_patient_id: other })).rejects.toThrow(
    'chat_other_patient',
  );
  const saved = await ask('save-chat-file', { ...place, local_patient_id: patientId });
  expect(db.get`SELECT patient_id, source FROM files WHERE id = ${saved.fileId}`).toEqual({
    patient_id: patientId,
    source: 'from-patient',
  });
  // Only the service says whose the account is.
  db.run`UPDATE patients SET backend_patient_id = NULL`;
  // The practice's own link is gone, and the card is now found through the conversation. In the
  // update test the same column led to null after the step, since no answer had confirmed it
  // there.
  db.run`UPDATE chat_conversations SET external_patient_id = ${patientId}`;
  expect(await ask('get-chat-account', { patientId })).toBe(501);
  // It was filed already.
  expect(await ask('save-chat-file', { ...place, local_patient_id: patientId })).toEqual(saved);

  // Access to the chat isn't enough to file a photo. The right is checked even though this one is
  // already filed and nothing new would be written.
  const secretary = await userWithout('patients.profile');
  await expect(secretary('save-chat-file', { ...place, local_patient_id: patientId })).rejects.toThrow(
    'permission_denied',
  );
  const nobody = await userWithout('chat.access');
  await expect(nobody('get-chat-inbox')).rejects.toThrow('permission_denied');
});

test('a text for all patients goes out once after a lost answer', async () => {
  const { standIn, ask, chat, account, registered, inbox } = here;
  const question = 'Puis-je passer lundi ?';
  chat.write(account, registered, question);
  const text = { content: 'Le cabinet est fermé lundi.', sender_role: 'secretary' } as const;
  // The 0 covers an empty list, for which Math.max alone would give -Infinity. Both tries carry
  // this same value from before the first one, and the second comes back with the broadcast that
  // already exists.
  const after = Math.max(0, ...(await ask('get-chat-broadcasts', {})).broadcasts.map(({ id }) => id));
  standIn.next('cut', 'POST /calendar/chat/broadcasts');
  await expect(ask('send-chat-broadcast', { ...text, after })).rejects.toThrow();
  const { broadcast } = await ask('send-chat-broadcast', { ...text, after });
  expect(chat.broadcasts).toHaveLength(1);
  // It is no answer to the patient, whose question stays in sight.
  expect((await inbox()).conversations.find(({ patient_id }) => patient_id === 501)).toMatchObject({
    awaitsReply: true,
    lastMessage: { body: question },
  });
  const place = { broadcastId: broadcast.id };
  await ask('edit-chat-broadcast', { ...place, content: 'Le cabinet est fermé mardi.' });
  // The service still gives the patient's copy with its first text.
  expect(await here.messages()).toMatchObject([{}, { body: 'Le cabinet est fermé mardi.' }]);
  // Deleting takes the text out of the list of broadcasts, but in the conversation an entry stays,
  // with a null body and the time of deletion.
  await ask('delete-chat-broadcast', place);
  expect(await here.messages()).toMatchObject([{}, { body: null, deletedAt: expect.any(String) }]);
  expect((await ask('get-chat-broadcasts', {})).broadcasts).toEqual([]);
});

const SENDS = Number(process.env.VUZO_CHAT_SENDS ?? 20);

test('of sends that are cut off at random, each message arrives once', async () => {
  const { standIn, send, onPhone } = here;
  const route = 'POST /calendar/chat/conversations/501/messages';
  for (let number = 1; number <= SENDS; number++) {
    const id = randomUUID();
    // About 42 of 100 messages are cut (0.7 × 0.6), 28 refused and 30 left alone.
    if (Math.random() < 0.7) standIn.next(Math.random() < 0.6 ? 'cut' : 'refuse', route);
    // Retries keep the same id until one succeeds; a new id per try would turn a lost answer into
    // a second message.
    for (let isSent = false; !isSent; )
      isSent = await send(`Message ${number}`, id).then(
        () => true,
        () => false,
      );
  }
  // Comparing the whole list catches a loss, a duplicate and a wrong order alike. The long timeout
  // leaves room for a larger number of sends set from outside.
  expect(onPhone()).toEqual(Array.from({ length: SENDS }, (_, index) => `Message ${index + 1}`));
}, 120_000);
