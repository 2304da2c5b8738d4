/** Whether a response of this type can be an icon. Many servers don't know the type of icons, and the engine recognizes them anyway. */
export const mayBeIcon = (type: string): boolean => /^image\/|\/octet-stream$|^$/i.test(type);
