// Our small local cloud: accounts, billing and the model relay behind one loopback address, which holds a secret and so
// belongs to whoever started it. It knows a service by one line below; whatever nobody serves answers "Cannot GET /path", which clients read as "not offered here".

import { dirname, join } from 'node:path';
import { Accounts } from './accounts.ts';
import { VerificationCodes } from './codes.ts';
import { listen } from './http.ts';
import { PracticeModel } from './practice/model.ts';
import { accountService } from './services/account.ts';
import { announcementService } from './services/announcements.ts';
import { billingService } from './services/billing.ts';
import { brandChannelService } from './services/brandChannel.ts';
import { controlService } from './services/control.ts';
import { enterpriseProfileService } from './services/enterpriseProfile.ts';
import { connectorFeed } from './services/feeds/connectors.ts';
import { fileFeeds } from './services/feeds/files.ts';
import { skillFeed } from './services/feeds/skills.ts';
import { officeService } from './services/offices.ts';
import { policyService } from './services/policy.ts';
import { profileService } from './services/profile.ts';
import { relayService } from './services/relay.ts';
import { signUpService } from './services/signUp.ts';
import { teamService } from './services/team.ts';
import { telemetryService } from './services/telemetry.ts';
import { Sessions } from './sessions.ts';
import { Stage } from './stage.ts';
import type { Upstream } from './upstream.ts';

/** What the vendor publishes. */
const CATALOGUE = join(dirname(import.meta.dirname), 'catalogue');

export interface CloudOptions {
  /** Accounts are kept here. A new folder is a new cloud. */
  readonly folder: string;
  /** 0 takes a free one. */
  readonly port: number;
  /** Receives one line at a time, verification codes among them. */
  readonly log?: (line: string) => void;
  /** Where model calls go; without it the practice model answers. */
  readonly upstream?: Upstream;
  /** Milliseconds between two words of the practice model. */
  readonly pace?: number;
  /** Whether `/_cloud/…` is served, by which tests play failures, prepare replies and read what was asked. */
  readonly control?: boolean;
}

export interface Cloud extends AsyncDisposable {
  /** Main site, such as `http://127.0.0.1:17380/<secret>`. Billing is `/relay`, the model relay `/relay/v1` below it. */
  readonly url: string;
  /** A key that the model relay takes without any account. */
  readonly apiKey: string;
  close(): Promise<void>;
}

export async function startCloud({
  folder,
  port,
  log = () => {},
  upstream,
  pace = 0,
  control = false,
}: CloudOptions): Promise<Cloud> {
  const accounts = new Accounts(folder);
  const sessions = new Sessions(accounts);
  const codes = new VerificationCodes(log);
  const practice = new PracticeModel(pace);
  const stage = new Stage();
  const services = [
    accountService(accounts, sessions),
    signUpService(accounts, sessions, codes),
    profileService(accounts, sessions, codes),
    enterpriseProfileService(folder, sessions),
    announcementService(folder),
    connectorFeed(join(CATALOGUE, 'connectors')),
    skillFeed(CATALOGUE),
    fileFeeds(folder),
    policyService(folder, accounts, sessions),
    teamService(folder, accounts, sessions),
    officeService(folder, sessions, log),
    billingService(sessions),
    brandChannelService(sessions),
    telemetryService(sessions),
    relayService({ sessions, practice, upstream, log }),
    ...(control ? [controlService(stage, practice, codes, accounts)] : []),
  ];
  const { url, close } = await listen({
    port,
    secret: sessions.addressSecret,
    services,
    log,
    ...(control && { intercept: stage.intercept }),
  });
  return { url, close, [Symbol.asyncDispose]: close, apiKey: sessions.modelKey('guest') };
}
