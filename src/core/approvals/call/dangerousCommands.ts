// Commands that a person must confirm in every mode, by what is dangerous about them. A line names the program, then
// words that follow in this order; options may stand anywhere.

import { i18nKey } from '../../../base/texts/translate.ts';
import { isUnknownWord, withoutVariables } from '../command/outputs.ts';
import type { ReadCommand } from '../rules/match.ts';

export interface DangerousCommands {
  /** A source text, translated when shown. */
  readonly reason: string;
  /**
   * Separated by a comma and white space, which may be a line break. Words and long options must
   * be in lower case, because the arguments are lowered before they are compared and these aren't.
   * Single-letter options keep their case: "git branch -D" differs from "-d".
   */
  readonly commands: string;
  /** Begins with this what only tells something. */
  readonly unless?: RegExp;
}

/**
 * An exception in "unless" holds for all commands of its row, so commands that need one have a row
 * of their own and a reason may appear in several rows. "git restore --staged a" is excused by the
 * second row, while "git restore --staged --worktree a" is still caught by the first.
 */
export const DANGEROUS_COMMANDS: readonly DangerousCommands[] = [
  {
    reason: i18nKey('丢弃未提交的改动或历史'),
    commands: `
      git reset --hard, git reset --merge, git read-tree --reset, git checkout-index -f, git checkout --force, git checkout -f, git checkout --, git checkout .,
      git switch --discard-changes, git switch --force, git switch -f, git restore --worktree, git restore -W,
      git stash drop, git stash clear, git branch -D, git branch -d -f,
      git branch --delete --force, git worktree remove --force, git worktree remove -f, git reflog expire,
      git reflog delete, git update-ref -d, git filter-branch, git filter-repo, git gc --prune`,
  },
  {
    reason: i18nKey('丢弃未提交的改动或历史'),
    commands: 'git restore',
    unless: /^restore --staged/,
  },
  {
    reason: i18nKey('格式化或改写磁盘'),
    commands: `
      mkfs, newfs, cfdisk, wipefs, blkdiscard, diskpart, cryptsetup, lvremove, vgremove, pvremove, zpool destroy,
      zfs destroy, diskutil erasedisk, diskutil erasevolume, diskutil partitiondisk, diskutil zerodisk,
      diskutil secureerase, diskutil apfs delete, diskutil apfs erasevolume, format-volume, clear-disk,
      initialize-disk, remove-partition`,
  },
  {
    reason: i18nKey('格式化或改写磁盘'),
    commands: 'fdisk, sfdisk, gdisk, sgdisk, parted',
    unless: /^(?:-l|--list|-p)(?: |$)/,
  },
  {
    reason: i18nKey('关机或重启'),
    commands: `
      shutdown, reboot, halt, poweroff, init 0, init 6, telinit, systemctl reboot, systemctl poweroff, systemctl halt,
      systemctl kexec, systemctl suspend, stop-computer, restart-computer`,
  },
  {
    reason: i18nKey('以其他身份运行'),
    commands: 'su, sudoedit, visudo, start-process -verb',
  },
  {
    reason: i18nKey('修改系统账户或权限'),
    commands: `
      useradd, userdel, usermod, adduser, deluser, groupadd, groupdel, groupmod, gpasswd, passwd, chpasswd, chsh,
      dscl . -create, dscl . -delete, dscl . -passwd, dseditgroup, net user, net localgroup, new-localuser,
      remove-localuser, set-localuser, add-localgroupmember, takeown`,
  },
  {
    reason: i18nKey('修改系统服务、计划任务或启动项'),
    commands: `
      at, batch, schtasks /create, schtasks /delete, schtasks /change, schtasks /run, systemctl stop,
      systemctl disable, systemctl mask, systemctl enable, launchctl load, launchctl unload, launchctl bootstrap,
      launchctl bootout, launchctl submit, launchctl remove, sc create, sc config, sc delete, sc stop, new-service,
      set-service, remove-service, stop-service, register-scheduledtask, unregister-scheduledtask, wmic process call,
      new-scheduledtaskaction, net stop, setx path, setx /m, ftype`,
  },
  {
    reason: i18nKey('修改系统服务、计划任务或启动项'),
    commands: 'crontab',
    unless: /^-l$/,
  },
  {
    reason: i18nKey('修改注册表'),
    commands: `
      reg add, reg delete, reg import, reg restore, reg load, regedit, remove-itemproperty`,
  },
  {
    reason: i18nKey('关闭或修改安全防护'),
    commands: `
      ufw, iptables, ip6tables, nft, firewall-cmd, pfctl, setenforce, netsh advfirewall, netsh firewall,
      set-mppreference, add-mppreference, csrutil, spctl --master-disable, set-executionpolicy, bcdedit,
      vssadmin delete, wmic shadowcopy delete, wbadmin delete, wevtutil cl, clear-eventlog, set-netfirewallprofile,
      disable-netfirewallrule, disable-computerrestore`,
    unless: /^(?:-[LS]|--list\S*|--state|list|status|show)(?: |$)/,
  },
  {
    reason: i18nKey('对外发布或撤回'),
    commands: `
      npm publish, npm unpublish, pnpm publish, yarn publish, yarn npm publish, cargo publish, cargo yank, gem push,
      gem yank, twine upload, poetry publish, uv publish, mvn deploy, gradle publish, dotnet nuget push, nuget push,
      vsce publish, docker push, podman push, gh release create, gh release delete, gh repo delete,
      gh repo create --public, glab repo delete, gh gist create, ngrok, cloudflared tunnel,
      localtunnel`,
  },
  {
    reason: i18nKey('销毁云端或集群资源'),
    commands: `
      terraform destroy, terraform apply -destroy, tofu destroy, pulumi destroy, cdk destroy, serverless remove,
      kubectl delete, kubectl drain, oc delete, helm uninstall, helm delete, vagrant destroy, heroku apps:destroy,
      heroku pg:reset, fly apps destroy, flyctl apps destroy, vercel remove, firebase firestore:delete, aws s3 rm,
      aws s3 rb, docker system prune, docker volume rm, docker volume prune, docker compose down --volumes,
      docker compose down -v, docker-compose down --volumes, docker-compose down -v,
      rclone purge, rclone delete, rclone deletefile, rclone rmdir, rclone rmdirs, rclone cleanup, rclone sync,
      rclone move, aws s3 sync --delete, gsutil rm, gsutil rb, gsutil rsync -d, s3cmd del, s3cmd rm, s3cmd rb,
      s3cmd sync --delete-removed, s5cmd rm, s5cmd rb, mc rm, mc rb, mc mirror --remove, azcopy remove,
      azcopy sync --delete-destination, gh issue delete, gh secret delete, gh gist delete, gh run delete`,
  },
  {
    reason: i18nKey('清空或删除数据库内容'),
    commands: `
      dropdb, mysqladmin drop, redis-cli flushall, redis-cli flushdb, rake db:drop, rails db:drop, rails db:reset,
      prisma migrate reset`,
  },
  {
    reason: i18nKey('读取密码或密钥'),
    commands: `
      security dump-keychain, security find-generic-password, security find-internet-password, security export,
      secret-tool lookup, gpg --export-secret-keys, cmdkey /list, vaultcmd, pass show, gh auth token, gh auth status -t,
      gh auth status --show-token,
      gcloud auth print-access-token, git credential fill, aws configure get aws_secret_access_key, kubectl get secret,
      kubectl get secrets`,
  },
  {
    reason: i18nKey('运行从网络下载的代码'),
    commands: 'mshta, regsvr32, bitsadmin /transfer, certutil -urlcache, certutil -decode',
  },
  {
    reason: i18nKey('发送真实邮件'),
    commands: 'mail, mailx, sendmail, mutt, msmtp, swaks, send-mailmessage, git send-email',
  },
];

/**
 * One line of the table taken apart: the words must follow in order, the options may stand
 * anywhere, and reason and exception come from the row.
 */
interface Head {
  readonly reason: string;
  readonly words: readonly string[];
  readonly options: readonly string[];
  /**
   * Tested against the arguments joined by spaces, without the program: "crontab -l" is seen as
   * "-l".
   */
  readonly unless: RegExp | undefined;
}

/** Programs that take the same commands as another. */
const SAME_COMMANDS: ReadonlyMap<string, string> = new Map([
  ['podman', 'docker'],
  ['nerdctl', 'docker'],
  ['podman-compose', 'docker-compose'],
  ['oc', 'kubectl'],
  ['tofu', 'terraform'],
  ['flyctl', 'fly'],
]);

/**
 * The trim matters for the lists in template strings, which begin with a line break; without it
 * the first program would have an empty name. BUILTIN_CONFIRM_RULES splits its lines with this
 * too, so both read the lists alike.
 */
export const commandsIn = (text: string): readonly string[] => text.trim().split(/,\s+/);

/**
 * Applied to the words of the table, not to those of a command. Windows options such as "/create"
 * count, and so does a bare "--", as in "git checkout --".
 */
const isOption = (word: string) => word.startsWith('-') || /^\/[a-z]+$/.test(word);

/**
 * Built once when the module loads, so that a command is compared only with the lines of its own
 * program and not with the whole table.
 */
const heads = Map.groupBy(
  DANGEROUS_COMMANDS.flatMap(({ reason, commands, unless }) =>
    commandsIn(commands).map((line) => {
      // "git branch -d -f" becomes the program "git", the word "branch" and the options "-d" and
      // "-f".
      const [program = '', ...rest] = line.split(' ');
      const words = rest.filter((word) => !isOption(word));
      return { program, head: { reason, words, options: rest.filter(isOption), unless } satisfies Head };
    }),
  ),
  ({ program }) => program,
);

/** Options may be shortened, joined with others, or carry a value. */
function hasOption(given: readonly string[], option: string): boolean {
  // Such as a variable that holds one.
  if (given.some(isUnknownWord)) return true;
  const args = given.map(withoutVariables);
  // A single letter may be joined with others, so "-f" is found in "-xdf". Only the letters right
  // after the dash are read, and their case counts. Long options don't get here, because a letter
  // must follow the first dash.
  if (/^-[a-zA-Z]$/.test(option)) return args.some((word) => /^-[a-zA-Z]+/.exec(word)?.[0].includes(option.slice(1)));
  return args.some((word) => {
    // Cuts off a value, so "--prune=now" is compared as "--prune". The s flag lets the cut run
    // across line breaks in the value.
    const name = word.toLowerCase().replace(/=.*/s, '');
    // A shortened long option counts if it is a beginning of the listed one: "--ha" stands for
    // "--hard". At least two characters must follow the dashes; otherwise a bare "--", which ends
    // the options, would pass for every long option.
    return name === option || (/^--\w./.test(name) && option.startsWith(name));
  });
}

/**
 * Looks for the words in order but allows others between them. In "docker compose -f x.yml down
 * -v", "compose" is found at 0 and "down" at 3, so the option and its value don't hide the
 * command. Without words, as for "shutdown", the answer is yes.
 */
function follow(words: readonly string[], args: readonly string[]): boolean {
  // Starts before the first argument, so that index 0 can match.
  let at = -1;
  return words.every((word) => {
    // Searches strictly after the last hit, so one argument can't serve for two words. A miss sets
    // the position back to -1, but "every" stops right there, so no later word starts over.
    at = args.findIndex((arg, index) => index > at && arg.toLowerCase() === word);
    return at >= 0;
  });
}

/** What is dangerous about a command; nothing for most. */
export function dangersOf({ program, args }: ReadCommand): readonly string[] {
  // Such as "mkfs.ext4".
  const own = heads.get(program) ?? (program.includes('.') ? heads.get(program.replace(/\..*/, '')) : undefined);
  // Adds to the program's own lines and doesn't replace them: "podman push" has a line itself,
  // while "podman volume rm" is caught through the one for "docker".
  const shared = heads.get(SAME_COMMANDS.get(program) ?? '');
  // Programs that no line names leave here, before their arguments are looked at.
  if (!own && !shared) return [];
  // Both lists may hold the same danger: "oc delete" matches its own line and that of "kubectl
  // delete", which gives the reason twice. Callers must expect repeats; collectHighRisk folds
  // them.
  return [...(own ?? []), ...(shared ?? [])]
    .filter(({ head: { words, options, unless } }) => {
      // The exception is looked for at the beginning of the arguments: "fdisk -l /dev/sda" only
      // lists and is passed over.
      if (unless?.test(args.join(' '))) return false;
      // All words and all options of a line are needed: "git reset --hard HEAD~1" matches "git
      // reset --hard", while "git reset a.txt" lacks the option. A line without options asks for
      // its words alone.
      return follow(words, args) && options.every((option) => hasOption(args, option));
    })
    .map(({ head }) => head.reason);
}
