// Ids that no folder of the user's own ever gets.

/** Where super tasks work. */
export const SUPER_TASK_FOLDER_ID = '__super_task__';
/** The chats without a folder, as a group. */
export const UNCLASSIFIED_SPACE_ID = '__unclassified__';
