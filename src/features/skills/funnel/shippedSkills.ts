// Some of the skills that ship with the application are for requests that are easily told by their words. Such a request
// gets its skill named at once, before anything is searched.

import { access, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hotActive, type Installation, shellResource } from '../../../base/places/resources.ts';
import { t } from '../../../base/texts/translate.ts';
import type { IsExcluded } from '../routing/libraryIndex.ts';
import { readSkillMdFrontmatter } from '../routing/skillHeader.ts';

export interface BundledSkillRule {
  readonly name: string;
  /** Any of them suffices. */
  readonly triggers: readonly RegExp[];
  /** Skills of others that sound alike and can't do it. */
  readonly falseAlternatives: readonly string[];
}

export interface BundledSkill extends BundledSkillRule {
  readonly category: string;
  readonly description: string;
}

const platform = '(?:小红书|抖音|视频号|xhs|xiaohongshu|douyin|wxchannels)';
const publish = '(?:发布|上传|发(?:一?个|一?条)?(?:笔记|帖|贴|视频))';

/** The name of a platform alone says nothing: people also write for it, or look at what others do there. */
const rules: readonly BundledSkillRule[] = [
  {
    name: 'quorvane-video-studio',
    triggers: [
      /剪(?:个|辑)?视频|(?:生成|制作|做)(?:一?个|一?条)?视频|配音|幻灯片视频|图生视频|seedance/i,
      /AI\s*视频/i,
      /发布?[到去上]?(?:小红书|抖音|视频号)/,
      new RegExp(`${platform}.{0,12}${publish}`, 'i'),
      new RegExp(`${publish}.{0,12}${platform}`, 'i'),
    ],
    falseAlternatives: ['xiaohongshu-search', 'xiaohongshu-notes-export', 'xhs-comment-collector'],
  },
];

/** A name that can't break out of the sentence or mark that it stands in. */
const isSafeName = (name: string): boolean => name !== '' && !/[`'"\\<>]/.test(name);

export interface ShippedSkillNeeds {
  readonly installation: Installation;
  /** The account's. */
  readonly library: () => string;
  /** The interpreter for scripts, if there is one. */
  readonly python: () => Promise<string | undefined>;
  readonly rules?: readonly BundledSkillRule[];
}

export class ShippedSkills {
  readonly #needs: ShippedSkillNeeds;
  readonly #root: string;
  #loading: Promise<readonly BundledSkill[]> | undefined;

  constructor(needs: ShippedSkillNeeds) {
    this.#needs = needs;
    this.#root = shellResource(needs.installation, 'bundled-skills');
  }

  /** Read once: they only change with the application. */
  loadBundledSkills(): Promise<readonly BundledSkill[]> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  async matchBundledSkill(text: string): Promise<BundledSkill | undefined> {
    const skills = await this.loadBundledSkills();
    return skills.find(({ triggers }) => triggers.some((trigger) => trigger.test(text)));
  }

  /** Tells of a skill whether it must not be found by search. */
  async exclusions(): Promise<IsExcluded> {
    const skills = await this.loadBundledSkills();
    return (name, path) =>
      !isSafeName(name) ||
      skills.some(
        (skill) =>
          skill.falseAlternatives.includes(name) ||
          (skill.name === name && path !== undefined && path.split('/')[0] !== skill.category),
      );
  }

  /** Stands behind the user's message as it is. Empty when the skill isn't there. */
  async hintFor({ name, category, description, falseAlternatives }: BundledSkill): Promise<string> {
    const { installation, library, python } = this.#needs;
    const [installed, shipped] = [library(), this.#root].map((root) => join(root, category, name, 'SKILL.md'));
    const isInstalled = await exists(installed);
    // What the package brought may be older than the code that runs.
    if (!isInstalled && hotActive(installation)) return '';
    const interpreter = await python();
    const others = falseAlternatives.map((id) => `\`${id}\``).join(' / ');
    return [
      '\n\n---',
      t('[系统提示] 按本轮需求，内置技能 `{p0}` 可能用得上：{p1}', { p0: name, p1: description }),
      t(
        '需要时 read_file `{skillPath}` 读 SKILL.md 全文，按里面的调用范式执行（不必再查 quorvane-library 索引）；用户要的不是做视频或发布时就忽略，不必提及。{excludes}',
        {
          skillPath: (isInstalled ? installed : shipped) ?? '',
          excludes: others && t('\n（⚠️ 不要挑社区里的 {p0} —— 这类只采集数据，没有 publish 能力。）', { p0: others }),
        },
      ),
      ...(interpreter
        ? [
            t(
              '执行 Python 技能脚本时使用已安装的解释器 `{python}`，替换示例中的 python/python3；路径含空格时正确引用，PowerShell 使用 & 调用。',
              { python: interpreter },
            ),
          ]
        : []),
    ].join('\n');
  }

  async #load(): Promise<readonly BundledSkill[]> {
    const found: BundledSkill[] = [];
    for (const category of await readdir(this.#root).catch(() => [])) {
      for (const rule of this.#needs.rules ?? rules) {
        const header = await readSkillMdFrontmatter(join(this.#root, category, rule.name, 'SKILL.md'), rule.name);
        if (header && !category.startsWith('.')) found.push({ ...rule, category, description: header.description });
      }
    }
    return found;
  }
}

const exists = (path = ''): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
