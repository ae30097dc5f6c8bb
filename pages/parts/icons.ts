// The pages' icons: strokes on a field of 24 by 24.

export const icons = {
  arrowUp: 'M12 19V5M6 11l6-6 6 6',
  back: 'M15 6l-6 6 6 6',
  book: 'M12 7c-2-2-5-2.5-8-2v13c3-.5 6 0 8 2c2-2 5-2.5 8-2V5c-3-.5-6 0-8 2zM12 7v13',
  bookmark: 'M7 4h10v16l-5-4l-5 4z',
  bolt: 'M13 3L5 14h6l-1 7l8-11h-6z',
  chart: 'M4 20h16M7 16.5v-5M12 16.5V6M17 16.5V9',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  chevron: 'M9 6l6 6-6 6',
  clip: 'M19 11.5l-7 7a4.5 4.5 0 0 1-6.4-6.4l7.6-7.6a3 3 0 0 1 4.3 4.3l-7.5 7.5a1.5 1.5 0 0 1-2.1-2.1l6.6-6.6',
  close: 'M6 6l12 12M18 6L6 18',
  copy: 'M9 9h10v10H9zM5 15V5h10',
  database: 'M5 6c0-4 14-4 14 0s-14 4-14 0v12c0 4 14 4 14 0V6M5 12c0 4 14 4 14 0',
  edit: 'M4 20l1-4L16.5 4.5l3 3L8 19zM14 7l3 3',
  eye: 'M2.5 12C5 7.5 8 5.5 12 5.5s7 2 9.5 6.5c-2.5 4.5-5.5 6.5-9.5 6.5s-7-2-9.5-6.5M12 9.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5',
  file: 'M6 3h8l4 4v14H6zM14 3v4h4',
  folder: 'M3 6h6l2 2h10v11H3z',
  list: 'M9 6h11M9 12h11M9 18h11M4 6h.5M4 12h.5M4 18h.5',
  menu: 'M4 7h16M4 12h16M4 17h16',
  more: 'M5 12h1M11.5 12h1M18 12h1',
  panel: 'M4 5h16v14H4zM14.5 5v14',
  plus: 'M12 5v14M5 12h14',
  repeat: 'M5 12a7 7 0 0 1 12-4.9L19 9M19 4v5h-5M19 12a7 7 0 0 1-12 4.9L5 15M5 20v-5h5',
  search: 'M11 4a7 7 0 1 0 0 14a7 7 0 1 0 0-14M16 16l4 4',
  settings:
    'M4 8h9M19 8h1M4 16h1M11 16h9M16 5.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5M8 13.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5',
  shield: 'M12 3l7 3v5c0 5-3 8-7 10c-4-2-7-5-7-10V6z',
  stop: 'M7 7h10v10H7z',
  terminal: 'M4 5h16v14H4zM8 10l2.5 2L8 14M13 15h3',
  thought: 'M12 4a6 6 0 0 0-3.5 10.9V17h7v-2.1A6 6 0 0 0 12 4M10 20h4',
  tool: 'M14.5 6.5a4 4 0 0 0-5 5L4 17l3 3l5.5-5.5a4 4 0 0 0 5-5L15 12l-3-3z',
  undo: 'M8 5L4 9l4 4M4 9h10a5 5 0 0 1 0 10h-4',
  trash: 'M5 7h14M10 7V4h4v3M7 7l1 13h8l1-13M10.5 11v5M13.5 11v5',
} as const;

/**
 * The names follow from the object's keys, so a new icon can be named at once, and a removed or
 * renamed one fails type checking wherever its old name is still written. A value is the data of a
 * single SVG path, so separate strokes share one string, and a capital M lifts the pen to the next
 * start: in plus, 'M12 5v14M5 12h14' goes down from 12,5 to 12,19, then across from 5,12 to 19,12.
 * Coordinates must stay within 0 to 24 to be seen whole.
 */
export type IconName = keyof typeof icons;
