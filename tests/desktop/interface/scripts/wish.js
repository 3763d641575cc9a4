export const frames_wanted = 10;
