// Notes the moment "start" through the helper in tools.js.
note('start');
