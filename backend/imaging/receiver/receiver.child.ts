/*
 * Receives images over DICOM and files them by study, while the owner in the back end decides
 * about devices and hears of stored images. For an image, the library first asks for a stream,
 * which is a file on disk, then waits until that is written, and then asks for the answer to the
 * device. These steps share the image field, so they belong to one transfer at a time on a
 * connection.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import dimse, { type association, type requests, type responses } from 'dcmjs-dimse';
import { serveProcess } from '../../core/processes/process.ts';
import { acceptClass, VERIFICATION } from './classes.ts';
import { ImageFile } from './image-file.ts';

/** What the receiver tells and asks the back end. */
export interface ReceiverOwner {
  listening(): Promise<void>;
  /** Returns whether the device's images are taken. */
  admit(title: string, address: string): Promise<boolean>;
  /**
   * Called after each image, not once for a study, so that the owner can start its quiet time
   * anew.
   */
  stored(study: string): Promise<void>;
}

const { Accept, RejectUser, RejectAbstractSyntaxNotSupported, RejectTransferSyntaxesNotSupported } =
  dimse.constants.PresentationContextResult;
const OUT_OF_RESOURCES = 0xa700;
const CANNOT_UNDERSTAND = 0xc000;

// Its log would hold patients' names.
dimse.log.setLevel('silent');

export const receiverTasks = serveProcess({
  /** Takes images over the network, each into its study's folder, until it fails or is stopped. */
  listen(port: number, root: string, owner: ReceiverOwner): Promise<never> {
    // Below the same root as the studies, so that storing an image is a rename. The name lacks the
    // ending of a study's folder, and so it isn't taken for one.
    const incoming = join(root, '_incoming');
    // Pieces of transfers that were cut off: their devices know that those failed.
    rmSync(incoming, { recursive: true, force: true });
    mkdirSync(incoming, { recursive: true });

    class Receiver extends dimse.Scp {
      override associationRequested(asked: association.Association): void {
        const { socket } = this as unknown as { socket: Socket };
        // The field is read when the connection closes, so this concerns the last image. If that
        // was stored, its file has already moved away and nothing is removed.
        socket.once('close', () => this.#image?.discard());
        const address = (socket.remoteAddress ?? '').replace('::ffff:', '');
        owner.admit(asked.getCallingAeTitle().trim(), address).then(
          (isAdmitted) => {
            // A refused device still gets its association, with a result for each context, so it
            // can test the connection and learns that its images are rejected.
            for (const { id } of asked.getPresentationContexts() as unknown as { id: number }[]) {
              const context = asked.getPresentationContext(id);
              context.setResult(...answerTo(context, isAdmitted));
            }
            this.sendAssociationAccept();
          },
          () => this.sendAbort(),
        );
      }

      override associationReleaseRequested(): void {
        this.sendAssociationReleaseResponse();
      }

      override cEchoRequest(
        request: requests.CEchoRequest,
        answer: (response: responses.CEchoResponse) => void,
      ): void {
        answer(dimse.responses.CEchoResponse.fromRequest(request));
      }

      override createStoreWritableStream(
        context: association.PresentationContext,
        request: requests.CStoreRequest,
      ): Writable {
        // A random name, because the same image may arrive twice at once, and the file must not
        // exist yet.
        this.#image = new ImageFile(join(incoming, randomUUID()), {
          sopClass: request.getAffectedSopClassUid(),
          sopInstance: request.getAffectedSopInstanceUid(),
          transferSyntax: context.getAcceptedTransferSyntaxUid() ?? '',
        });
        return this.#image;
      }
      #image?: ImageFile;

      /** The dataset stays on disk. */
      override createDatasetFromStoreWritableStream(
        image: Writable,
        _: association.PresentationContext,
        goOn: (dataset: never) => void,
      ): void {
        const finish = () => goOn(undefined as never);
        // The stream may have finished already. Its event wouldn't come again, and the device
        // would wait for an answer in vain.
        if (image.writableFinished) finish();
        else image.once('finish', finish);
      }

      override cStoreRequest(
        request: requests.CStoreRequest,
        answer: (response: responses.CStoreResponse) => void,
      ): void {
        const response = dimse.responses.CStoreResponse.fromRequest(request);
        // Storing is synchronous and flushes the file, so success is answered only once the image
        // is in its study's folder.
        response.setStatus(this.#store());
        answer(response);
      }

      #store(): number {
        try {
          const study = this.#image!.store(root);
          // If this gets lost, the study is found when the receiver starts again.
          owner.stored(study).catch(() => {});
          return dimse.constants.Status.Success;
        } catch (error) {
          console.error('An image was not stored:', (error as Error).message);
          // Errors of the file system carry a code, such as ENOSPC for a full disk, and give
          // 0xa700. An image without usable identifiers throws an error without one, and gives
          // 0xc000.
          return (error as NodeJS.ErrnoException).code ? OUT_OF_RESOURCES : CANNOT_UNDERSTAND;
        }
      }
    }

    // Never resolves. It rejects when the port can't be opened, for example because it is taken;
    // other network errors leave the server running.
    return new Promise((_, reject) => {
      const server = new dimse.Server(Receiver);
      server.on('networkError', (error: NodeJS.ErrnoException & { syscall?: string }) => {
        if (error.syscall === 'listen') reject(error);
      });
      server.listen(port);
      const { server: socket } = server as unknown as {
        server: { once(event: 'listening', tell: () => void): void };
      };
      // The inner server exists only after the call to listen, and tells that it listens in a
      // later turn, so this isn't too late.
      socket.once('listening', () => void owner.listening());
    });
  },
});

/** Refuses what can't be shown, so that the device says so, or sends it in another form that it offers. */
function answerTo(
  context: association.PresentationContext,
  isAdmitted: boolean,
): [result: number, syntax?: string] {
  const sopClass = context.getAbstractSyntaxUid();
  const offered = context.getTransferSyntaxUids();
  // Comes before the check of the device, so that one nobody has allowed yet can still verify the
  // connection.
  if (sopClass === VERIFICATION) return [Accept, offered[0]];
  if (!isAdmitted) return [RejectUser];
  const { isImage, syntax } = acceptClass(sopClass, offered);
  if (!isImage) return [RejectAbstractSyntaxNotSupported];
  return syntax ? [Accept, syntax] : [RejectTransferSyntaxesNotSupported];
}
