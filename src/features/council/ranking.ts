// Reads the ranking at the end of a member's reply, and makes one ranking of all. Answers are known by capital letters.

const markers = ['FINAL RANKING:', 'FINAL RANKING', 'RANKING:', 'MY RANKING:'];
const SECTION = 300;

/** The letters in ranked order; none when the reply names fewer than two. */
export function parseRankingFromText(text: string, validLabels: readonly string[]): readonly string[] {
  const reply = text.toUpperCase();
  const labels = [...new Set(validLabels.map((label) => label.toUpperCase()))].sort().join('');
  if (reply === '' || labels === '') return [];
  const marker = markers.find((words) => reply.includes(words));
  const start = marker ? reply.indexOf(marker) + marker.length : -1;
  const section = start < 0 ? reply.slice(-SECTION) : reply.slice(start, start + SECTION);

  const numbered = new RegExp(String.raw`(\d+)[.)\s]+(?:RESPONSE|PROPOSAL)?\s*([${labels}])(?=[\s,.>:]|$)`, 'g');
  const alone = new RegExp(String.raw`(?<=^|[\s,.>:)])([${labels}])(?=[\s,.>:)]|$)`, 'g');
  const ordinal = new RegExp(
    String.raw`(?:BEST|FIRST|SECOND|THIRD|FOURTH|FIFTH|\d+(?:ST|ND|RD|TH))[:\s]+(?:(?:RESPONSE|PROPOSAL)\s+)?([${labels}])\b`,
    'g',
  );
  const byNumber = Array.from(section.matchAll(numbered), ([, place, label = '']) => ({ place: Number(place), label }))
    .sort((one, other) => one.place - other.place)
    .map(({ label }) => label);
  const inOrder = (pattern: RegExp) => Array.from(section.matchAll(pattern), ([, label = '']) => label);
  if (byNumber.length >= 2) return distinct(byNumber);
  const standing = distinct(inOrder(alone));
  if (standing.length >= 2) return standing;
  const named = inOrder(ordinal);
  return named.length >= 2 ? distinct(named) : [];
}

const distinct = (labels: readonly string[]): readonly string[] => [...new Set(labels)];

/** All letters from best to worst: each place in a ranking is worth one point more than the next. */
export function aggregateRankings(
  rankings: readonly (readonly string[])[],
  validLabels: readonly string[],
): readonly string[] {
  const points = new Map(validLabels.map((label) => [label, 0]));
  for (const ranking of rankings) {
    for (const [place, label] of ranking.entries()) {
      const before = points.get(label);
      if (before !== undefined) points.set(label, before + validLabels.length - place);
    }
  }
  return [...points]
    .sort(([one, ofOne], [other, ofOther]) => ofOther - ofOne || (one < other ? -1 : 1))
    .map(([label]) => label);
}
