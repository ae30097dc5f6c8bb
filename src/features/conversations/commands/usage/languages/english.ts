import { type LanguageTable, normalizer, phrase } from './table.ts';

/**
 * Stands behind "how do I" or "how to", where these verbs ask for a way to begin. The same verbs
 * at the start of a text are an order, which the task patterns catch.
 */
const MAKE = '(?:start|create|make|use|open|begin|build|set up|launch|run)';
/**
 * Makes a request of what follows "please" or "can you": "please create a § to analyse sales" is
 * work for the employee.
 */
const WORK = '(?:write|make|create|build|generate|draft|analy[sz]e|prepare|do|run|start|use|research|plan)';
/**
 * Hyphens and apostrophes are left out on purpose of the patterns below: "super-task" and "what's"
 * are matched with them.
 */
const normalize = normalizer(/[?!.,;:"“”‘()]/g);

/**
 * A bare "workbench" counts at the start, after "§" or after one of the listed words. "super task
 * vs workbench" names two features, but in "what is the invoice workbench" the word before it is
 * not listed, so this table finds none.
 */
export const english: LanguageTable = {
  lang: 'en-US',
  // Typed text often has the curved apostrophe. Without this step "what’s" would miss the pattern
  // for "what's".
  normalize: (text) => normalize(text.replaceAll('’', "'")),
  maxLength: 160,
  aliases: [
    ['all', phrase('(?:the )?(?:three|3) (?:modes|work types|options)', 'work types?')],
    ['super-task', phrase('super[ -]?task library', 'super[ -]?tasks?')],
    ['workbench', phrase('create[ -]workbench', 'project workbench(?:es)?', 'mirawen', 'solution studio')],
    [
      'workbench',
      /(?:(?<=^|§ ?)|(?<=(?<![\p{L}\p{N}])(?:an?|the|my|our|your|this|that|these|those|and|or|vs|versus|between|with|created|finished|published|built|new|own|use|using|of|to|about|is|are|what|which) ))workbench(?:es)?(?![\p{L}\p{N}])/u,
    ],
    ['office', phrase('daily office', '(?:plain|normal|regular|ordinary|simple) chats?')],
  ],
  intents: [
    [
      'switch',
      phrase('switch(?:ing)? (?:between|to|from)', 'change (?:the )?(?:mode|work type)', 'how (?:do|can) i switch'),
    ],
    [
      'results',
      /(?<!\p{L})(?:where.{0,40}(?<!\p{L})(?:results?|outputs?|files?|deliverables?|finished|published|saved|stored|kept|end up)|where(?: is| are|'s) my §|(?:share|give)(?: it| them| §)? (?:with|to) (?:my )?(?:colleagues|team|coworkers)|colleagues use)(?!\p{L})/u,
    ],
    [
      'cost',
      phrase(
        'costs?|how many|free (?:plan|tier|version|account)|for free|price|pricing|charged?|quota|runs? left|tokens?',
        'orvel|how long|how much time|take long|expensive',
      ),
    ],
    [
      'howStart',
      new RegExp(
        `(?<!\\p{L})(?:how (?:do|can|should|would) (?:i|we|you) ${MAKE}|how to ${MAKE}|where (?:do|can) i (?:start|create|open)|how (?:do|can|to) (?:(?:i|we) )?§)`,
        'u',
      ),
    ],
    [
      'compare',
      phrase('choose|pick|differences?|differ|compared?|comparison|versus|vs|which (?:one|mode|should|to|is|of)|or'),
    ],
    [
      'when',
      phrase(
        'when (?:should|do|would|can|to|is|are)|in what (?:cases?|situations?)|what (?:situations|cases|scenarios)',
        'should i use|good for|used for|best for|suitable|meant for',
      ),
    ],
    ['what', phrase("what's|what (?:is|are|does|do)|explain|meaning of|what can|tell me about")],
  ],
  question: phrase(
    '^(?:what|when|which|where|how|should|can|could|is|are|does|do|would|will|tell me)',
    'what|when|which|where|how|differences?|vs|versus',
  ),
  task: [
    phrase('help me', `please ${WORK}`, `(?:can|could|would|will) you ${WORK}`, 'i (?:want|need) you to'),
    /(?<!\p{L})(?:use|using|with|via|start|run|create|open|launch|make|build) (?:(?:an?|the|one) )?§ (?:to|for|that|which|about)(?= .)/u,
    phrase(
      '^(?:please )?(?:write|make|create|build|generate|draft|analy[sz]e|prepare|research|summari[sz]e|translate|plan|design|develop|run|start|use|launch|open|set up)',
    ),
  ],
  other: [
    phrase("why|errors?|fail(?:ed|s|ing|ure)?|stuck|not working|doesn'?t work|broken|crash(?:ed|es)?"),
    /(?<!\p{L})(?:this|that|the current|my current|my last|my previous) §/u,
  ],
};
