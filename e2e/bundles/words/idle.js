note('idle');
