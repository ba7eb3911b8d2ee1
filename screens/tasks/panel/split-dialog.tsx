/*
 * Lets somebody tick pages of a scanned pile and file them for a doctor and a patient, round after
 * round. `drawPages` turns the PDF into pictures once; each round sends the ticked page numbers,
 * takes over the list of filed pages from the answer and clears the choice. Filed pages stay
 * visible but locked, and the dialog closes when the answer says that the source task is done.
 * `notifyFiled` also serves the patient section, which files all the remaining pages at once.
 */
import { Checkbox, Select, TextInput } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LONGEST_TITLE, type TaskDetail } from '#shared/tasks/task.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { fileUrl, useAction } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { displayName } from '../board/task-pieces.tsx';
import { commentDrafts } from '../data/comment-drafts.ts';
import { type ChosenCard, cardAt, TaskPatientField } from '../pickers/task-patient.tsx';
import classes from './panel.module.css';
import type { SectionProps } from './task-panel.tsx';

/** Files pages of a pile of scans in the records of several patients, one after the other. */
export function SplitDialog({ board, task, onOpen, onClose }: SectionProps & { onClose(): void }) {
  const { t } = useTranslation();
  const { doctorCode, uuid } = task;
  // Only to be opened for a task that has a document.
  const { fileId } = task.document!;
  // The pictures are large strings, so `gcTime: 0` lets them go when the dialog closes, and the
  // endless `staleTime` keeps them from being drawn again while it is open.
  const pages = useQuery({
    queryKey: ['scan-pages', fileId, doctorCode],
    queryFn: () => drawPages(fileUrl('read-file', { fileId }, doctorCode)),
    gcTime: 0,
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const [chosen, setChosen] = useState<number[]>([]);
  // Kept from one round to the next, unlike patient and title, so several patients of one doctor
  // can be filed in a row.
  const [toDoctor, setToDoctor] = useState(doctorCode);
  const [patient, setPatient] = useState<ChosenCard | null>(null);
  const [title, setTitle] = useState('');
  // Starts from the task and then follows the answers, so pages lock without waiting for the task
  // to be loaded again.
  const [filed, setFiled] = useState(task.scanFiledPages);
  const split = useAction('split-scan', { doctor: doctorCode });

  // With 5 pages, 3 of them filed and 2 ticked, 3 + 2 reaches 5 and the draft comment is sent
  // first; with 1 ticked it stays a draft. If a step fails, the resets further down aren't
  // reached, and the choice and the fields remain for another try.
  const file = async () => {
    // The task is done with its last page.
    if (filed.length + chosen.length === pages.data?.length) await commentDrafts.send(task);
    // The request runs in the account of the scan's doctor; the receiving one is part of the
    // input. `cardAt` is awaited first, to get the patient's id for the doctor who is selected at
    // this moment.
    const { task: added, source } = await split.mutateAsync({
      ...{ uuid, pages: chosen, toDoctor, toPatientId: await cardAt(patient, toDoctor) },
      title: title.trim() || undefined,
    });
    setFiled(source.scanFiledPages);
    setChosen([]);
    setPatient(null);
    setTitle('');
    // `chosen` is still the array of this render, so the count is right although the state has
    // just been cleared.
    notifyFiled(t, chosen.length, added, onOpen);
    if (source.doneAt) onClose();
  };
  // Numbers are kept in the order of ticking: 3 and then 1 gives 3, 1, and they are sent that way.
  const toggle = (number: number) =>
    setChosen(chosen.includes(number) ? chosen.filter((each) => each !== number) : [...chosen, number]);

  return (
    <Dialog size="85%" title={t('tasks.board.split', 'Répartir les pages')} onClose={onClose}>
      <Answered by={pages}>
        {(drawn) => (
          <Form
            submit={t('tasks.board.filePages', 'Classer ces pages')}
            isComplete={chosen.length > 0 && patient !== null}
            isChanged={chosen.length > 0}
            onSubmit={file}
            onCancel={onClose}
          >
            <div className={classes.sheets}>
              {drawn.map(({ number, picture }) => {
                // A filed page shows as ticked and can't be toggled, so it doesn't get into
                // `chosen` again.
                const isFiled = filed.includes(number);
                return (
                  <Checkbox
                    key={number}
                    className={classes.sheet}
                    data-filed={isFiled || undefined}
                    disabled={isFiled}
                    checked={isFiled || chosen.includes(number)}
                    onChange={() => toggle(number)}
                    label={
                      <>
                        <img src={picture} alt="" />
                        {isFiled
                          ? t('tasks.board.pageFiled', 'Page {{number}}, classée', { number })
                          : t('tasks.board.page', 'Page {{number}}', { number })}
                      </>
                    }
                  />
                );
              })}
            </div>
            <FormRow>
              {board.colleagues.length > 1 && (
                <Select
                  label={t('tasks.board.doctorField', 'Médecin')}
                  allowDeselect={false}
                  value={toDoctor}
                  data={board.colleagues.map((each) => ({ value: each.doctorCode, label: each.doctorName }))}
                  onChange={(doctor) => setToDoctor(doctor!)}
                />
              )}
              <TaskPatientField
                label={t('tasks.board.patient', 'Patient')}
                doctor={toDoctor}
                value={patient}
                onChange={setPatient}
              />
              <TextInput
                label={t('tasks.board.title', 'Titre')}
                maxLength={LONGEST_TITLE}
                value={title}
                onChange={(event) => setTitle(event.currentTarget.value)}
              />
            </FormRow>
          </Form>
        )}
      </Answered>
    </Dialog>
  );
}

/** Tells where the pages went, and with `onOpen` leads to their task. */
export function notifyFiled(
  t: TFunction,
  count: number,
  added: TaskDetail,
  onOpen?: SectionProps['onOpen'],
): void {
  // i18next picks the wording by `count`: 1 gives the singular, 3 gives “3 pages classées”.
  const message = t('tasks.board.toastSplit', {
    count,
    who: displayName(added.patient),
    defaultValue_one: 'Page classée : {{who}}',
    defaultValue_other: '{{count}} pages classées : {{who}}',
  });
  if (onOpen) notifyWithAction(message, { label: t('tasks.board.open', 'Ouvrir'), run: () => onOpen(added) });
  else notifySuccess(message);
}

const WIDTH = 700;

/** The pages as small pictures. */
async function drawPages(url: string) {
  // Imported here so that the PDF code is loaded only when pages are to be drawn.
  const { drawPage, explainPdfError, openPdf } = await import('../../files/preview/pdf.ts');
  const loading = openPdf(await (await fetchFile(url)).arrayBuffer());
  try {
    const pdf = await loading.promise.catch((error: Error) => Promise.reject(explainPdfError(error)));
    const pages: { number: number; picture: string }[] = [];
    // PDF pages count from 1, and these numbers are the ones sent to `split-scan` and compared
    // with `scanFiledPages`. Drawing one at a time keeps them in order.
    for (let number = 1; number <= pdf.numPages; number++) {
      const canvas = await drawPage(await pdf.getPage(number), WIDTH);
      pages.push({ number, picture: canvas.toDataURL('image/jpeg', 0.8) });
    }
    return pages;
  } finally {
    // Frees the document after a failure too. The pictures are strings by then and don't need it
    // any more.
    await loading.destroy();
  }
}
