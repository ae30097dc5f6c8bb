// An employee that was changed or deleted since its earlier replies: people read it in the conversation, once, and the agent
// is told with every message, since it still sees those replies.

import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { record } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { describeLocalTime } from '../../context/localTime.ts';
import { type Conversation, transcriptRefOf } from '../../conversation.ts';
import type { LoadedRole } from '../../roles/catalogue.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import type { Timeline } from '../windows/timeline.ts';
import { isAgentReply } from './replay.ts';

export interface ExpertNoteNeeds {
  readonly transcripts: Pick<TranscriptStore, 'getNewest'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
}

export interface ExpertNote {
  /** For the agent. */
  readonly note?: string;
  /** Belongs to the reply, so that a later change shows. */
  readonly roleSig?: string;
}

/** `role` is who answers for the employee with this id. */
export async function expertTurnNote(
  { transcripts, timeline }: ExpertNoteNeeds,
  conversation: Conversation,
  roleId: string,
  role: LoadedRole,
): Promise<ExpertNote> {
  const { id, deletedRole } = conversation;
  const transcript = transcripts.getNewest(transcriptRefOf(conversation));
  // Searches the timeline entries for one of this kind that holds the same value, so a notice
  // about another signature doesn't count as told.
  const isTold = (kind: string, fact: string, value: string) =>
    transcript.some(({ meta }) => meta?.timeline?.kind === kind && record(meta.timeline.data)[fact] === value);

  // The second condition makes sure that somebody else really answers. While the role still
  // resolves to its own id, the deletion note would be false.
  if (deletedRole?.id === roleId && role.id !== roleId) {
    const { name } = deletedRole;
    if (!isTold('expert-deleted', 'roleId', roleId)) {
      const notice = t('AI 员工「{p0}」已删除，本对话改由通用助手继续回答', { p0: name });
      await timeline.writeTimelineEntry(id, 'expert-deleted', notice, { dedupeKey: roleId, data: { name, roleId } });
    }
    // Outside of the check above: the entry is written once, the agent's note goes with each
    // message.
    return { note: expertDeletedNote(name) };
  }
  // Settings are compared only for custom roles that answer for themselves; others get neither
  // note nor signature.
  if (role.id !== roleId || role.source !== 'custom') return {};

  const roleSig = roleSettingsSignature(role);
  const { changedSinceLastReply, hasOlderReplies } = roleSettingsChange(transcript, roleId, roleSig);
  // No earlier reply was given under other settings, so there is nothing to explain. The signature
  // still goes along, as the next comparison needs it.
  if (!hasOlderReplies) return { roleSig };
  const at = roleSettingsUpdatedAt(role);
  const { date, time } = describeLocalTime(new Date(at), '');
  // People are told only when the last signed reply differs and this signature wasn't announced
  // yet. The note below depends on older replies alone, so it continues after the first reply
  // under the new settings.
  if (changedSinceLastReply && !isTold('expert-updated', 'sig', roleSig)) {
    const notice = t('这位 AI 员工的设定已于 {p0} 更新', { p0: `${date} ${time}` });
    const data = { at, sig: roleSig, roleId };
    await timeline.writeTimelineEntry(id, 'expert-updated', notice, { dedupeKey: roleSig, data });
  }
  return { note: expertSettingsChangedNote(role.name, `${date} ${time}`), roleSig };
}

/** Changes with whatever shapes the replies. */
export function roleSettingsSignature({ name, description, systemPrompt, skillWhitelist }: LoadedRole): string {
  // Blanks around the texts don't count as a change, but the order of the skills does.
  const settings = [...[name, description, systemPrompt].map((text) => text.trim()), skillWhitelist.join(',')];
  // The separator keeps neighbouring fields apart: "ab" and "c" must not give the same hash as "a"
  // and "bc".
  return createHash('sha1').update(settings.join('\0')).digest('hex').slice(0, 16);
}

export function roleSettingsChange(transcript: readonly Utterance[], roleId: string, current: string) {
  // Replies without a signature are passed over, so they never look like a change.
  const signatures = transcript
    .filter((utterance) => isAgentReply(utterance) && utterance.speakerId === roleId)
    .flatMap(({ meta }) => meta?.roleSig || []);
  const last = signatures.at(-1);
  // With signatures A, A, B and current B, the last reply is up to date, yet older ones differ: no
  // new notice, but still a note. With current C both are true.
  return {
    changedSinceLastReply: current !== '' && last !== undefined && last !== current,
    hasOlderReplies: current !== '' && signatures.some((signature) => signature !== current),
  };
}

function roleSettingsUpdatedAt({ filePath, updatedAt }: LoadedRole): number {
  try {
    // Prefers the file's modification time to the time held in the loaded role.
    return statSync(filePath).mtimeMs;
  } catch {
    return updatedAt; // the file went after it was loaded
  }
}

const noteBlock = (text: string): string => `<expert_change_note>\n${text}\n</expert_change_note>`;

const expertSettingsChangedNote = (name: string, time: string): string =>
  noteBlock(
    `The settings of "${name}" were changed at ${time}. Earlier replies in this conversation may follow the old ones: go by your current instructions, not by how you answered before.`,
  );

const expertDeletedNote = (name: string): string =>
  noteBlock(
    `The user has deleted "${name}", who gave the earlier replies in this conversation. You are the general assistant and answer from now on, as yourself.`,
  );
